/** A small app for the reference: each section of a document, and how they work together. */
export const EXAMPLE_DOCUMENT = {
  version: '0.1',
  meta: {
    id: 'plants',
    name: 'Plants',
    target: 'rarezaz',
    theme: { preset: 'custom', tokens: { primary: '150 60% 30%', radius: '0.75rem' } },
    rarezaz: {
      window: { initial: { w: 720, h: 640 } },
      menuBar: [
        {
          label: 'Plants',
          items: [
            {
              label: 'Water all',
              accelerator: 'CmdOrCtrl+Shift+W',
              enabled: 'query.thirsty.count > 0',
              actions: [
                {
                  type: 'operation.call',
                  operation: 'water',
                  params: { ids: "{{ query.thirsty.map('_id') }}", timezone: '{{ runtime.timezone }}' },
                },
              ],
            },
          ],
        },
      ],
    },
  },
  data: {
    collections: {
      plants: {
        schema: { name: 'string', days: 'number', wateredOn: 'date', photo: 'string' },
        seed: [
          { name: 'Fern', days: 2, wateredOn: '2026-01-05' },
          { name: 'Cactus', days: 30, wateredOn: '2026-01-05' },
        ],
      },
    },
    queries: {
      thirsty: { operation: 'thirsty', params: { timezone: '{{ runtime.timezone }}', day: '{{ now | date }}' } },
    },
  },
  session: { mode: 'single', initialState: { search: '', form: { days: 7 } } },
  pages: {
    home: {
      type: 'Page',
      children: [
        {
          type: 'Heading',
          content:
            "{{ query.thirsty.count == 0 ? 'All is well' : (query.thirsty.count == 1 ? 'One is thirsty' : 'Some are thirsty') }}",
        },
        { type: 'TextInput', label: 'Search', bindTo: 'search' },
        {
          type: 'List',
          source: '{{ collection.plants.filter(this.name.toLowerCase().includes(state.search.toLowerCase())) }}',
          columns: 3,
          children: [{ type: 'Card', title: '{{ this.name }}', image: '{{ this.photo }}', children: [] }],
        },
        { type: 'TextInput', label: 'New plant', bindTo: 'form.name' },
        { type: 'NumberInput', label: 'Days between waterings', bindTo: 'form.days' },
        {
          type: 'FileUpload',
          label: 'Its picture',
          accept: 'image/*',
          onChange: [{ type: 'state.set', target: 'form.photo', value: '{{ this.id }}' }],
        },
        {
          type: 'Button',
          label: 'Add',
          disabled: '!state.form.name',
          onClick: [
            {
              type: 'operation.call',
              operation: 'platform.db.insert',
              params: { collection: 'plants', rows: ['{{ state.form }}'] },
            },
            { type: 'state.set', target: 'form', value: '{{ {days: 7} }}' },
          ],
        },
      ],
    },
  },
  operations: {
    today: {
      description: 'The date where the person is',
      effect: 'read',
      paramsSchema: { timezone: 'string?' },
      body: "async params => new Date().toLocaleDateString('sv', { timeZone: params.timezone })",
    },
    thirsty: {
      description: 'The plants that need water',
      effect: 'read',
      paramsSchema: { timezone: 'string?' },
      body: [
        "async (params, ctx) => { const today = Date.parse(await ctx.operations['today'](params));",
        "const plants = await ctx.db.query({ collection: 'plants' });",
        'return plants.filter(plant => !(today - Date.parse(plant.wateredOn) < plant.days * 86400000)); }',
      ].join(' '),
    },
    water: {
      description: 'Notes that plants got water today',
      paramsSchema: { ids: 'array', timezone: 'string?' },
      body: [
        "async ({ ids, timezone }, ctx) => { const wateredOn = await ctx.operations['today']({ timezone });",
        "for (const _id of ids) await ctx.db.update({ collection: 'plants', where: { _id }, patch: { wateredOn } }); }",
      ].join(' '),
    },
  },
};
