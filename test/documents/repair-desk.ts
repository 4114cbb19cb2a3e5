/**
 * A complete desktop app, a bicycle repair desk, that uses every section. Its keys are in the declared order with all
 * defaults written out, so parsing yields the same JSON. Clone it before mutating.
 */
export const REPAIR_DESK = {
  version: '0.1',
  meta: {
    id: 'repair-desk',
    name: { en: 'Repair desk', 'zh-Hans': '维修台', ja: '修理受付' },
    description: 'Bicycles in, bicycles out',
    theme: {
      preset: 'rarezaz-native',
      fontId: 'inter',
      design: 'classic',
      density: 'compact',
      accent: 'system',
      source: 'user',
    },
    archetype: 'library',
    arrangement: 'three-pane',
    i18n: { mode: 'auto', defaultLocale: 'en', supportedLocales: ['en', 'zh-Hans', 'ja'] },
    target: 'rarezaz',
    rarezaz: {
      window: { titleBar: 'inset', initial: { w: 1200, h: 760 }, min: { w: 640, h: 420 }, vibrancy: 'sidebar' },
      menuBar: [
        {
          label: 'Ticket',
          items: [
            {
              label: 'New ticket',
              accelerator: 'CmdOrCtrl+N',
              actions: [{ type: 'state.set', target: 'draft.open', value: true }],
            },
            { separator: true },
            {
              label: 'Move to',
              items: [
                {
                  label: 'Ready',
                  enabled: 'state.ticket != null',
                  actions: [
                    {
                      type: 'operation.call',
                      operation: 'closeTicket',
                      params: { id: '{{ state.ticket }}' },
                      onError: 'toast',
                    },
                  ],
                },
              ],
            },
          ],
        },
      ],
      tray: {
        icon: 'bicycle.png',
        menu: [{ label: 'Refresh', actions: [{ type: 'query.refresh' }] }],
        clickAction: 'toggleWindow',
      },
      shortcuts: [
        {
          accelerator: 'CmdOrCtrl+Shift+R',
          scope: 'global',
          actions: [{ type: 'navigate', to: 'home' }],
        },
      ],
      dockBadge: "collection.tickets.filter('status', '==', 'new').count()",
      permissions: { fs: { read: ['picked'] }, clipboard: true, notifications: true },
      sessions: 'hidden',
    },
  },
  data: {
    collections: {
      tickets: {
        schema: { customer: 'string', bicycle: 'string', status: 'string', price: 'number', mechanic: 'string' },
        indexed: ['status'],
        seed: [{ customer: 'Ada', bicycle: 'Red tandem', status: 'new', price: 40, mechanic: 'u1' }],
        scope: 'app',
      },
      notes: { schema: { text: 'string' }, scope: 'user' },
    },
    queries: { income: { operation: 'incomeByMonth', params: { since: '{{ state.since }}' }, refresh: 'auto' } },
  },
  agents: {
    main: { mode: 'main', persona: 'You help the mechanics.', maxTurns: 12, allowedOperations: ['platform.db.query'] },
    estimate: { mode: 'sub', allowedOperations: ['platform.rarezaz.fs.read'] },
  },
  session: {
    scope: 'app',
    mode: 'single',
    initialState: { status: 'new', ticket: null },
    onCreate: [{ type: 'state.set', target: 'since', value: '{{ now }}' }],
  },
  pages: {
    home: {
      type: 'Page',
      id: 'home',
      onMount: [{ type: 'query.refresh', query: 'income' }],
      width: 'full',
      children: [
        {
          type: 'WindowShell',
          id: 'shell',
          toolbar: [{ type: 'Toolbar', title: 'Tickets', search: { bindTo: 'search' } }],
          sidebar: [{ type: 'SourceList', items: [{ label: 'New', value: 'new', icon: 'inbox' }], bindTo: 'status' }],
          children: [
            {
              type: 'Table',
              id: 'tickets',
              source: "{{ collection.tickets.filter('status', '==', state.status) }}",
              onRowClick: [{ type: 'state.set', target: 'ticket', value: '{{ this._id }}' }],
              rowActions: [
                {
                  label: { en: 'Estimate', ja: '見積もり' },
                  onClick: [
                    {
                      type: 'agent.invoke',
                      agent: 'estimate',
                      prompt: 'What does {{ this.bicycle }} cost?',
                      outputSchema: { type: 'object', properties: { price: { type: 'number' } } },
                      binding: { price: 'state.price' },
                    },
                  ],
                },
              ],
            },
            {
              type: 'Tabs',
              showIf: 'state.ticket',
              tabs: [
                {
                  label: 'Photos',
                  children: [{ type: 'DropZone', onDrop: [{ type: 'ui.toast', message: 'Thanks' }] }],
                },
                { label: 'Chat', children: [{ type: 'ChatPanel', agent: 'main' }] },
              ],
            },
          ],
          statusBar: [
            {
              type: 'StatusBar',
              children: [{ type: 'Text', content: '{{ collection.tickets.count() }} tickets' }],
              trailing: [{ type: 'Badge', label: 'Synced' }],
            },
          ],
        },
        {
          type: 'KeyListener',
          keys: {
            'Mod+S': [{ type: 'ui.toast', message: 'Saved', variant: 'success' }],
            Space: { onKeyDown: [{ type: 'state.set', target: 'peek', value: true }] },
          },
        },
      ],
    },
    income: {
      type: 'Page',
      children: [
        {
          type: 'Card',
          version: 2,
          title: 'Income',
          children: [{ type: 'Chart', variant: 'bar', source: '{{ query.income }}' }],
        },
      ],
    },
  },
  operations: {
    incomeByMonth: {
      description: 'Sums up the prices of all tickets by month.',
      effect: 'read',
      paramsSchema: { since: 'date?' },
      body: "async (params, ctx) => ctx.operations['platform.db.aggregate']({ collection: 'tickets', sum: 'price' })",
      enabled: true,
    },
    closeTicket: {
      description: 'Marks a ticket as ready and tells its customer.',
      paramsSchema: { id: 'string' },
      body: "async ({ id }, ctx) => { await ctx.operations['platform.db.update']({ id }); await ctx.operations['platform.members.list']({}); }",
      enabled: true,
    },
  },
  schedules: [
    {
      id: 'morning',
      description: 'Writes the list of the day.',
      cadence: { kind: 'daily', atMinutesUtc: [300, 720] },
      timezone: 'Europe/Berlin',
      actions: [
        {
          type: 'operation.call',
          operation: 'platform.notify.owner',
          params: { subject: 'Today', message: 'Good morning' },
        },
      ],
    },
  ],
  access: {
    roles: [{ id: 'mechanic', label: { en: 'Mechanic', ja: '整備士' } }],
    defaultRoles: ['mechanic'],
    collections: { tickets: { read: ['mechanic'], update: 'owner', assignee: 'mechanic' } },
    operations: { closeTicket: { callers: ['mechanic'], runAs: 'app' } },
    pages: { income: 'owner' },
  },
};
