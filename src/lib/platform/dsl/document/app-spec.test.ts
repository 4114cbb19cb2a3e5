import { describe, expect, test } from 'vitest';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { AppSpecSchema } from './app-spec.ts';
import { SpecValidationError } from './spec-validation-error.ts';

/** The smallest document with one value set, such as `['meta.theme.preset', 'ocean']`. */
function documentWith(path: string, value: unknown): Record<string, unknown> {
  const document: Record<string, unknown> = { version: '0.1', meta: { id: 'a', name: 'A' }, pages: {} };
  const names = path.split('.');
  const last = names.pop() as string;
  let holder = document;
  for (const name of names) {
    holder[name] ??= {};
    holder = holder[name] as Record<string, unknown>;
  }
  holder[last] = value;
  return document;
}

function parsedAt(path: string, value: unknown): unknown {
  let at: unknown = AppSpecSchema.parse(documentWith(path, value));
  for (const name of path.split('.')) at = (at as Record<string, unknown>)[name];
  return at;
}

function issuesOf(document: unknown): string[] {
  const result = AppSpecSchema.safeParse(document);
  return result.success ? [] : result.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
}

test('a complete app round-trips, in the declared key order', () => {
  const written = JSON.stringify(REPAIR_DESK);
  expect(JSON.stringify(AppSpecSchema.parse(REPAIR_DESK))).toBe(written);

  const turned = (record: object) => Object.fromEntries(Object.entries(record).reverse());
  const { meta, session, schedules } = REPAIR_DESK;
  const scrambled = turned({
    ...REPAIR_DESK,
    extra: 1,
    meta: turned({ ...meta, draft: true, theme: turned(meta.theme) }),
    session: turned(session),
    schedules: schedules.map(turned),
  });
  expect(JSON.stringify(AppSpecSchema.parse(scrambled))).toBe(written);
});

test('defaults are written, undeclared keys dropped, free maps kept', () => {
  expect(parsedAt('session', { theme: 1 })).toEqual({ scope: 'app' });
  expect(parsedAt('access', {})).toEqual({ roles: [] });
  const operation = { description: '', body: '' };
  expect(JSON.stringify(parsedAt('operations', { constructor: operation }))).toBe(
    '{"constructor":{"description":"","paramsSchema":{},"body":"","enabled":true}}',
  );
  const state = { any: { thing: [1, { deep: null }] } };
  expect(parsedAt('session.initialState', state)).toEqual(state);
});

const option = { id: 'A', name: 'Calm', signature: 'One large clock' };
const preview = { title: 'Clock', items: [{ title: 'a' }, { title: 'b' }], primaryAction: 'Start' };
const proposals = { preview, options: [option, { ...option, id: 'B' }], recommended: 'A' };
const withOption = (change: object) => ({ ...proposals, options: [option, { ...option, ...change }] });

describe('a tolerant field that fails is absent', () => {
  test.each([
    ['meta.theme.design', 'magazine', ['baroque', 4]],
    ['meta.theme.density', 'compact', ['huge', null]],
    ['meta.theme.accent', 'system', ['blue', 360, -1, 12.5]],
    ['meta.theme.accent', 359, []],
    ['meta.archetype', 'library', ['castle']],
    ['meta.arrangement', 'x'.repeat(32), ['x'.repeat(33)]],
    ['meta.designProposals', proposals, [{ ...proposals, options: [option] }, withOption({ name: 'x'.repeat(41) })]],
    ['meta.designProposals', withOption({ main: [{ type: 'Hologram' }], nav: 'bottom' }), [withOption({ main: [] })]],
    ['meta.designProposals', { ...proposals, userFeedback: 'x'.repeat(300) }, [withOption({ density: 'huge' })]],
  ])('%s', (path, good, bad) => {
    const document = (value: unknown) => {
      const made = documentWith(path, value) as { meta: Record<string, unknown> };
      if (made.meta.theme) made.meta.theme = { preset: 'ocean', ...(made.meta.theme as object) };
      return made;
    };
    expect(AppSpecSchema.parse(document(good))).toEqual(document(good));
    const field = path.split('.').at(-1) as string;
    for (const value of bad) {
      const { meta } = AppSpecSchema.parse(document(value));
      expect([...Object.keys(meta), ...Object.keys(meta.theme ?? {})]).not.toContain(field);
    }
  });
});

const agent = { mode: 'sub' };
const daily = { kind: 'daily' };
const schedules = (cadence: object) => [{ id: 'a', description: '', cadence, actions: [] }];
const menu = (items: unknown[]) => [{ label: 'File', items }];
const accelerator = (keys: string) => menu([{ label: 'Save', accelerator: keys }]);
const actions = (...list: object[]) => ({ onCreate: list });

test.each<[path: string, value: unknown]>([
  ['meta.name', ''],
  ['meta.name', { 'zh-Hans-CN': '维修台' }],
  ['meta.theme', { preset: 'custom', tokens: { '--anything': 'red' } }],
  ['data', {}],
  ['data.collections.constructor', { schema: {} }],
  ['data.queries.a', { operation: 'platform.db.insert' }],
  ['agents.assistant', { ...agent, maxTurns: 500, allowedMcpServers: ['a', { slug: 'b' }] }],
  ['schedules', schedules({ kind: 'hourly', atMinuteUtc: 1500 })],
  ['session', actions({ type: 'state.set', target: '', value: null })],
  ['session', actions({ type: 'operation.call', operation: 'a', streamTo: 'b', onError: 'envelope' })],
  ['session', actions({ type: 'agent.invoke', agent: 'a', prompt: '', outputSchema: {} })],
  ['session', actions({ type: '__unsupported', originalType: 'dance' })],
  ['meta.rarezaz', { window: { vibrancy: null, initial: { w: 10_000, h: 150 } }, tray: { clickAction: [] } }],
  ['meta.rarezaz.menuBar', Array(12).fill({ label: 'File', items: Array(64).fill({ separator: true }) })],
  ['meta.rarezaz.menuBar', accelerator('CmdOrCtrl+Shift+K')],
])('%s may be %j', (path, value) => {
  expect(issuesOf(documentWith(path, value))).toEqual([]);
});

test.each<[path: string, value: unknown, issue: string]>([
  ['version', '0.2', 'version'],
  ['pages', undefined, 'pages'],
  ['pages.home', { type: 'Card', children: [] }, 'pages.home.type'],
  ['meta.name', 4, 'meta.name'],
  ['meta.name', { en: '' }, 'meta.name'],
  ['meta.target', 'mobile', 'meta.target'],
  ['meta.theme', { preset: 'plaid' }, 'meta.theme.preset'],
  ['meta.theme', { preset: 'ocean', palette: { hue: 1, mood: 'grim' } }, 'meta.theme.palette.mood'],
  ['meta.i18n', { mode: 'auto', defaultLocale: 'en', supportedLocales: [] }, 'meta.i18n.supportedLocales'],
  ['data.collections.a', { schema: {}, scope: 'global' }, 'data.collections.a.scope'],
  ['data.collections.a', { schema: {}, seed: [[]] }, 'data.collections.a.seed.0'],
  ['data.queries.a', { operation: 'b', refresh: 'never' }, 'data.queries.a.refresh'],
  ['agents.a', { mode: 'sub', maxTurns: 2.5 }, 'agents.a.maxTurns'],
  ['operations.a', { description: '', body: '', enabled: 'no' }, 'operations.a.enabled'],
  ['schedules', schedules({ ...daily, atMinutesUtc: [1440] }), 'schedules.0.cadence.atMinutesUtc.0'],
  ['schedules', schedules({ ...daily, atMinutesUtc: Array(25).fill(1) }), 'schedules.0.cadence.atMinutesUtc'],
  ['schedules', schedules({ kind: 'everyNMinutes', everyMinutes: 0 }), 'schedules.0.cadence.everyMinutes'],
  ['session', actions({ type: 'dance' }), 'session.onCreate.0.type'],
  ['session', actions({ type: 'state.set', target: 'a' }), 'session.onCreate.0.value'],
  ['session', actions({ type: 'state.set', target: 'a', value: {} }), 'session.onCreate.0.value'],
  ['session', actions({ type: 'assign', target: '', value: 1 }), 'session.onCreate.0.target'],
  ['session', actions({ type: 'ui.toast', message: 1, variant: 'warning' }), 'session.onCreate.0.variant'],
  ['meta.rarezaz.window', { initial: { w: 199, h: 800 } }, 'meta.rarezaz.window.initial.w'],
  ['meta.rarezaz.menuBar', Array(13).fill({ label: 'a', items: [] }), 'meta.rarezaz.menuBar'],
  ['meta.rarezaz.tray', { clickAction: 'openWindow' }, 'meta.rarezaz.tray.clickAction'],
  ['meta.rarezaz.permissions', { fs: { read: ['rarezaz'] } }, 'meta.rarezaz.permissions.fs.read.0'],
  ['access.pages', { home: [] }, 'access.pages.home'],
])('%s may not be %j', (path, value, issue) => {
  expect(issuesOf(documentWith(path, value)).map(found => found.split(':')[0])).toEqual([issue]);
});

test('validation messages', () => {
  const locale = "Locale must be a BCP 47 code, e.g. 'en', 'zh-Hans', 'pt-BR'";
  const i18n = { mode: 'auto', defaultLocale: 'en-us', supportedLocales: ['en'] };
  expect(issuesOf(documentWith('meta.i18n', i18n))).toEqual([`meta.i18n.defaultLocale: ${locale}`]);
  expect(issuesOf(documentWith('meta.name', { en_US: 'A' }))[0]).toContain(locale);
  expect(issuesOf(documentWith('meta.name', {}))[0]).toContain(
    'LocalizableString object needs at least one locale entry',
  );
  expect(issuesOf(documentWith('agents.main', agent))).toEqual([
    "agents.main.mode: agents.main must have mode='main' — the name 'main' is reserved for the stateful primary agent. Rename this entry to something like 'assistant' or set mode to 'main'.",
  ]);
  expect(issuesOf(documentWith('schedules', schedules({ kind: 'everyNMinutes', atMinutesUtc: [1] })))).toEqual([
    "schedules.0.cadence.everyMinutes: cadence kind 'everyNMinutes' requires 'everyMinutes'.",
    "schedules.0.cadence.atMinutesUtc: 'atMinutesUtc' (multiple daily fire points) is only valid on kind 'daily'.",
  ]);
  for (const keys of ['Ctrl_K', 'Ctrl,K']) {
    expect(issuesOf(documentWith('meta.rarezaz.menuBar', accelerator(keys)))[0]).toContain('such as CmdOrCtrl+Shift+K');
  }
});

test('a separator is stripped of other fields, and any other item is an entry', () => {
  const items = [
    { separator: true, label: 'Save' },
    { separator: false, label: 'Save', items: [{ label: 'As', items: [] }] },
  ];
  expect(parsedAt('meta.rarezaz.menuBar', menu(items))).toEqual(
    menu([{ separator: true }, { label: 'Save', items: [{ label: 'As', items: [] }] }]),
  );
});

test('a rejected document reports paths and reasons in document order', () => {
  const document = { version: '0.1', meta: { id: 1, name: {} }, pages: [], access: { defaultRoles: [1, 2] } };
  expect(() => AppSpecSchema.parse(document)).toThrow(SpecValidationError);
  expect(issuesOf(document).map(issue => issue.split(':')[0])).toEqual([
    'meta.id',
    'meta.name',
    'pages',
    'access.defaultRoles.0',
    'access.defaultRoles.1',
  ]);
  expect(AppSpecSchema.safeParse(document)).toMatchObject({
    error: {
      message:
        "The app's document is not valid: meta.id: must be a text, not 1; " +
        'meta.name: LocalizableString object needs at least one locale entry; ' +
        'pages: must be an object, not a list; and 2 more',
    },
  });
  expect(issuesOf(null)).toEqual([': must be an object, not null']);
});

test('a large or deep document is refused for its first invalid value, in few words', () => {
  const issuesIn = (levels: number, count: number) => {
    let node: object = { type: 'Column', children: Array(count).fill(1) };
    for (let level = 1; level < levels; level++) node = { type: 'Column', children: [node] };
    return issuesOf(documentWith('pages.home', { type: 'Page', children: [node] }));
  };
  expect(issuesIn(1, 5000)).toHaveLength(5000);
  expect(issuesIn(1, 25_000)).toEqual(['pages.home.children.0.children.0: must be an object, not 1']);
  expect(issuesIn(30, 5000)).toHaveLength(1);

  const name = Object.fromEntries(Array.from({ length: 1000 }, (_, index) => [`name_${index}`, 'A']));
  expect(() => AppSpecSchema.parse(documentWith('meta.name', name))).toThrow(/^.{1000,1100}$/);
});

const action = (fields: object) => ({ type: 'Button', label: 'Add', onClick: [fields] });

test.each<[node: unknown, issue: string]>([
  [{ type: 'TextInpt' }, 'type: "TextInpt" is unknown; did you mean "TextInput"?'],
  [{ type: 'Tabel' }, 'type: "Tabel" is unknown; did you mean "Table"?'],
  [{ type: 'Hologram' }, 'type: "Hologram" is unknown'],
  ['Hello', ': must be an object, not "Hello"'],
  [{ type: 'Heading' }, 'content: missing; must be a text or an object'],
  [{ type: 'Heading', content: 'Hi', level: 7 }, 'level: must be 1, 2, 3 or 4, not 7'],
  [{ type: 'Icon', name: 'trashcan' }, 'name: "trashcan" is unknown; did you mean "trash"?'],
  [{ type: 'Select', options: [{ label: 'A' }] }, 'options.0: value: missing; must be a text or a number'],
  [{ type: 'Textarea', rows: 0 }, 'rows: must be more than 0'],
  [action({ type: 'state.sett' }), 'onClick.0.type: "state.sett" is unknown; did you mean "state.set"?'],
  [
    action({ type: 'fly' }),
    'onClick.0.type: must be "state.set", "assign", "ui.toast", "navigate", "operation.call", "agent.invoke" or ' +
      '"query.refresh", not "fly"',
  ],
  [
    action({ type: 'assign', target: 'a', value: { b: 1 } }),
    'onClick.0.value: write an object or a list as an expression, such as "{{ {a: 1} }}"',
  ],
  [
    action({ type: 'assign', target: 'a' }),
    'onClick.0.value: missing; must be a text, a number, true or false or null',
  ],
])('the component %j is refused in plain words', (node, issue) => {
  const [found] = issuesOf(documentWith('pages.home', { type: 'Page', children: [node] }));
  expect(found?.replace(/^pages\.home\.children\.0\.?/, '')).toBe(issue);
});
