// The app that the scripted Builder proposes and builds.
import { derivePaletteTokens } from '#platform/dsl/design/themes.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { DesignProposal, DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import type { AppTarget } from '#rarezaz/shared/installed-app.ts';

/**
 * Serves as the preview's items and as the first entries of the built app, so the two show the
 * same tasks.
 */
const SEED = ['Water the plants', 'Return the library books', 'Book a dentist visit'].map(title => ({ title }));

/**
 * The ids are the keys of the two tables below, and `as const` keeps them literal so that those
 * lookups type-check. The names must stay distinct, and none may contain another, because a pick
 * is recognised by finding a name in the prompt.
 */
const LOOKS = [
  { id: 'A', name: 'Tidy desk', signature: 'Everything in rows, nothing in the way', hue: 210 },
  { id: 'B', name: 'Notebook', signature: 'One entry at a time, with room to write', hue: 30 },
  { id: 'C', name: 'Pinboard', signature: 'Cards that you take in at a glance', hue: 150 },
] as const;

/**
 * An app for the `rarezaz` target gets only an arrangement and an accent; web apps take a whole
 * look from the next table.
 */
const DESKTOP_ARRANGEMENTS = { A: 'table', B: 'editor', C: 'grid' };
const WEB_LOOKS = {
  A: { design: 'swiss', arrangement: 'log', nav: 'side' },
  B: { design: 'notebook', arrangement: 'streak' },
  C: { design: 'bento', arrangement: 'goals', nav: 'top' },
} as const;

/** Each further `round` shifts the colours. */
export function checklistProposals(title: string, target: AppTarget, round: number): DesignProposals {
  const options = LOOKS.map(({ hue: baseHue, ...look }): DesignProposal => {
    // The three hues keep their distance from each other while they turn. For “Tidy desk”, round 1
    // gives 280, round 2 gives 350, and round 3 gives 420, which wraps to 60.
    const hue = (baseHue + round * 70) % 360;
    // Sets `accent` but no `palette`, and `buildSteps` tells the two kinds of design apart by
    // that.
    if (target === 'rarezaz') return { ...look, arrangement: DESKTOP_ARRANGEMENTS[look.id], accent: hue };
    return { ...look, ...WEB_LOOKS[look.id], palette: { hue, mood: 'soft' } };
  });
  // The same sample content for all three designs, so that they differ in looks alone.
  const preview = {
    title,
    subtitle: 'What is left to do',
    items: SEED.map((item, index) => ({ ...item, detail: 'Added this week', tag: index === 0 ? 'Today' : 'Later' })),
    stats: [{ label: 'Open', value: `${SEED.length}` }],
    navItems: ['Open', 'Done'],
    inputPlaceholder: 'New entry',
    primaryAction: 'Add',
  };
  return { archetype: target === 'rarezaz' ? 'library' : 'tracker', preview, options, recommended: 'A' };
}

/**
 * One tool call of the Builder, with the app as it stands afterwards.
 */
export interface BuildStep {
  readonly tool: string;
  readonly input: object;
  /** The draft after this step. */
  readonly spec: object;
  /**
   * Left out when there are none; the conversation then sends an empty list.
   */
  readonly warnings?: readonly string[];
}

/** The Builder's tool calls, in order. Every step's draft is a valid app. */
export function buildSteps(base: AppMeta, title: string, { accent, design, palette }: DesignProposal): BuildStep[] {
  // A design with a palette becomes a custom theme with tokens derived from it. One without keeps
  // the native preset and sets only the accent.
  const theme = palette
    ? { preset: 'custom', design, palette, tokens: derivePaletteTokens(palette) }
    : { preset: 'rarezaz-native', accent };
  const data = { collections: { entries: { schema: { title: 'string' }, seed: SEED } } };
  // In page order, which is also the order in which the steps add them.
  const components = [{ type: 'Heading', content: title }, ADD_FORM, ENTRY_LIST];
  // Builds a whole document each time, with the first `componentCount` components on the page.
  // `parts` replaces the default `{ data }` and is not merged with it, so a caller that adds
  // access or schedules must pass `data` again.
  const draft = (componentCount: number, parts: object = { data }) => ({
    version: '0.1',
    meta: { ...base, name: title, theme },
    session: { mode: 'single', initialState: { title: '' } },
    pages: { main: { type: 'Page', children: components.slice(0, componentCount) } },
    ...parts,
  });
  // Seven steps: theme, collection, three components, roles and schedule. The collection comes
  // before the form and the list that use it, and each draft keeps what the earlier ones had. The
  // first draft passes empty parts because there is no collection yet.
  return [
    { tool: 'set_app_theme', input: theme, spec: draft(0, {}) },
    { tool: 'add_collection', input: { name: 'entries' }, spec: draft(0), warnings: ['No page shows "entries" yet'] },
    ...components.map((component, index) => ({ tool: 'add_component', input: { component }, spec: draft(index + 1) })),
    { tool: 'set_app_roles', input: ACCESS, spec: draft(components.length, { data, access: ACCESS }) },
    {
      tool: 'add_schedule',
      input: SCHEDULE,
      spec: draft(components.length, { data, access: ACCESS, schedules: [SCHEDULE] }),
    },
  ];
}

/**
 * Must stay above the constants below, which call it while the module loads. `buildSteps` can
 * stand above them because it reads them only when it is called.
 */
const writeEntries = (operation: string, params: object) => ({
  type: 'operation.call',
  operation: `platform.db.${operation}`,
  params: { collection: 'entries', ...params },
});

/**
 * Editors may add and delete entries; readers are named in neither list.
 */
const ACCESS = {
  roles: [
    { id: 'editor', label: 'Editor' },
    { id: 'reader', label: 'Reader' },
  ],
  collections: { entries: { create: ['editor'], delete: ['editor'] } },
};

/**
 * Runs at minute 420 of the day, which is 07:00 UTC, and inserts another copy of the first seed
 * entry.
 */
const SCHEDULE = {
  id: 'plants',
  description: 'Add the plants to the list every morning',
  cadence: { kind: 'daily', atMinuteUtc: 7 * 60 },
  actions: [writeEntries('insert', { rows: [{ title: 'Water the plants' }] })],
};

/**
 * The field writes to `title` in the session state, which starts empty, so the button is disabled
 * until something is typed. The insert comes before the reset because it reads that same value.
 */
const ADD_FORM = {
  type: 'Row',
  align: 'center',
  weights: [4, 1],
  children: [
    { type: 'TextInput', bindTo: 'title', placeholder: 'New entry' },
    {
      type: 'Button',
      label: 'Add',
      disabled: '!state.title',
      onClick: [
        writeEntries('insert', { rows: [{ title: '{{ state.title }}' }] }),
        { type: 'state.set', target: 'title', value: '' },
      ],
    },
  ],
};

/**
 * “Done” deletes the entry instead of marking it. It goes by `_id`, so of two entries with the
 * same title only the one clicked disappears.
 */
const ENTRY_LIST = {
  type: 'List',
  source: '{{ collection.entries }}',
  emptyText: 'Nothing left to do.',
  children: [
    {
      type: 'Row',
      align: 'center',
      justify: 'between',
      fit: 'content',
      children: [
        { type: 'Text', content: '{{ this.title }}' },
        {
          type: 'Button',
          label: 'Done',
          variant: 'secondary',
          onClick: [writeEntries('delete', { where: { _id: '{{ this._id }}' } })],
        },
      ],
    },
  ],
};
