// The host version that introduced each capability.

import { COMPONENT_CATALOG } from '../components/catalog.ts';
import { PLATFORM_OPERATION_FACTS } from '../platform-operations.ts';
import { AUTHORABLE_ACTION_KINDS } from '../primitives/actions.ts';
import { FEATURE_IDS } from './features.ts';

export const CAPABILITY_BASELINE_HOST_VERSION = '1.0.0';

/**
 * The capabilities of host 1.0.0. Frozen, and deliberately not derived from the catalogs: a later addition without
 * `since` must show up as unknown.
 */
export const CAPABILITY_BASELINE: Readonly<Record<'components' | 'actions' | 'ops' | 'features', readonly string[]>> = {
  components: [
    'Accordion',
    'Alert',
    'Audio',
    'Avatar',
    'Badge',
    'Breadcrumb',
    'Button',
    'Canvas',
    'Card',
    'Carousel',
    'Chart',
    'ChatPanel',
    'Checkbox',
    'CodeBlock',
    'Column',
    'Combobox',
    'DatePicker',
    'DateTimePicker',
    'Divider',
    'Embed',
    'EmptyState',
    'FileUpload',
    'Footer',
    'Grid',
    'Heading',
    'Hero',
    'Icon',
    'Image',
    'KeyListener',
    'KeyValue',
    'LanguageSwitcher',
    'Link',
    'List',
    'Map',
    'Markdown',
    'Matrix',
    'Modal',
    'MultiSelect',
    'Navbar',
    'NumberInput',
    'Page',
    'Pagination',
    'Progress',
    'QRCode',
    'RadioGroup',
    'RichTextEditor',
    'Row',
    'Section',
    'Select',
    'Skeleton',
    'Slider',
    'Stat',
    'Stepper',
    'Switch',
    'Table',
    'Tabs',
    'Text',
    'Textarea',
    'TextInput',
    'Tick',
    'TimePicker',
    'Tooltip',
    'Video',
  ],
  actions: ['state.set', 'assign', 'ui.toast', 'navigate', 'operation.call', 'agent.invoke', 'query.refresh'],
  ops: [
    'platform.ai.describeImage',
    'platform.ai.generate',
    'platform.ai.generateImage',
    'platform.db.aggregate',
    'platform.db.delete',
    'platform.db.increment',
    'platform.db.insert',
    'platform.db.query',
    'platform.db.update',
    'platform.file.extractText',
    'platform.file.parseExcel',
    'platform.geo.geocode',
    'platform.http.request',
    'platform.notify.owner',
  ],
  features: [
    'session.onCreate',
    'session.mode.single',
    'session.titleHint',
    'session.scope.user',
    'data.queries',
    'data.collections.scope.user',
    'agents',
    'operations',
    'schedules',
    'meta.i18n',
    'meta.theme',
    'meta.theme.palette',
    'meta.theme.font',
    'meta.shell',
    'pages.multi',
  ],
};

/** Actions newer than host 1.0.0: none so far. */
export const ACTION_SINCE: Readonly<Record<string, string>> = {};

export const FEATURE_SINCE: Readonly<Record<string, string>> = {
  'meta.target.rarezaz': '1.1.0',
  'meta.theme.preset.rarezaz-native': '1.1.0',
  'agents.deviceOps': '1.6.1',
};

/** The paths of the desktop declaration. */
export const RAREZAZ_FIELD_SINCE: Readonly<Record<string, string>> = {
  permissions: '1.1.0',
  'permissions.fs': '1.1.0',
  'permissions.fs.read': '1.1.0',
  'permissions.fs.write': '1.1.0',
  'permissions.clipboard': '1.1.0',
  'permissions.shell': '1.1.0',
  'permissions.notifications': '1.1.0',
  'permissions.network': '1.1.0',
  sessions: '1.1.0',
  'sessions.hidden': '1.1.0',
  'sessions.switcher': '1.1.0',
  'sessions.sidebar': '1.3.0',
  'sessions.documents': '1.3.0',
  window: '1.3.0',
  'window.titleBar': '1.3.0',
  'window.titleBar.native': '1.3.0',
  'window.titleBar.inset': '1.3.0',
  'window.titleBar.overlay': '1.3.0',
  'window.initial': '1.3.0',
  'window.initial.w': '1.3.0',
  'window.initial.h': '1.3.0',
  'window.min': '1.3.0',
  'window.min.w': '1.3.0',
  'window.min.h': '1.3.0',
  'window.vibrancy': '1.3.0',
  'window.vibrancy.sidebar': '1.3.0',
  'window.vibrancy.under-window': '1.3.0',
  'window.resizable': '1.3.0',
  'window.remember': '1.3.0',
  menuBar: '1.3.0',
  tray: '1.3.0',
  'tray.icon': '1.3.0',
  'tray.menu': '1.3.0',
  'tray.clickAction': '1.3.0',
  'tray.clickAction.toggleWindow': '1.3.0',
  shortcuts: '1.3.0',
  dockBadge: '1.3.0',
  singleInstance: '1.3.0',
  launchAtLogin: '1.3.0',
};

type Family = 'component' | 'action' | 'op' | 'feature' | 'rarezaz';
export type SinceKey = `${Family}:${string}`;

function* sinceEntries(): Generator<[SinceKey, string]> {
  const first = (since: string | undefined, family: keyof typeof CAPABILITY_BASELINE, name: string) =>
    since ?? (CAPABILITY_BASELINE[family].includes(name) ? CAPABILITY_BASELINE_HOST_VERSION : '');

  for (const { type, since } of COMPONENT_CATALOG) yield [`component:${type}`, first(since, 'components', type)];
  for (const kind of AUTHORABLE_ACTION_KINDS) yield [`action:${kind}`, first(ACTION_SINCE[kind], 'actions', kind)];
  for (const { name, since } of PLATFORM_OPERATION_FACTS) yield [`op:${name}`, first(since, 'ops', name)];
  for (const id of FEATURE_IDS) yield [`feature:${id}`, first(FEATURE_SINCE[id], 'features', id)];
  for (const [path, since] of Object.entries(RAREZAZ_FIELD_SINCE)) yield [`rarezaz:${path}`, since];
}

export type SinceTable = ReadonlyMap<string, string>;

const table: SinceTable = new Map(sinceEntries());

/** First host versions by key, such as "component:Card" or "rarezaz:window.min". Empty where none is known. */
export function sinceTable(): SinceTable {
  return table;
}
