import { expect, test } from 'vitest';
import { COMPONENT_CATALOG } from '../components/catalog.ts';
import { envelopeActionSlots, slotsFor } from './slots.ts';
import { walkRawSpec } from './walk.ts';

/** Everything a walk visits, in order, with its path. */
function visits(spec: unknown): string[] {
  const seen: string[] = [];
  walkRawSpec(spec, {
    component: ({ type }, { path }) => seen.push(`${type} ${path}`),
    action: ({ type }, { path }) => seen.push(`${type} ${path}`),
  });
  return seen;
}

const action = (type: string) => ({ type });
const page = (...children: unknown[]) => ({ pages: { home: { type: 'Page', children } } });

test('the slots of all types follow from their schemas', () => {
  const slots = COMPONENT_CATALOG.map(({ type }) => {
    const found = slotsFor(type);
    const written = [found?.components, found?.actions].map(paths => paths?.map(path => path.join('.')).join(' '));
    return `${type}: ${written.join(' | ')}`;
  });
  expect(slots.filter(line => !line.endsWith(':  | '))).toMatchInlineSnapshot(`
    [
      "Page: children.* | onMount.*",
      "Section: children.* | ",
      "Row: children.* | ",
      "Column: children.* | ",
      "Grid: children.* | ",
      "Tabs: tabs.*.children.* | ",
      "Stepper: steps.*.children.* | onComplete.*",
      "Card: children.* | ",
      "Hero: children.* | ",
      "Stat:  | onClick.*",
      "EmptyState: children.* | ",
      "Table:  | onRowClick.* rowActions.*.onClick.*",
      "List: children.* | ",
      "TextInput:  | onChange.*",
      "Textarea:  | onChange.*",
      "NumberInput:  | onChange.*",
      "Checkbox:  | onChange.*",
      "DatePicker:  | onChange.*",
      "Select:  | onChange.*",
      "RadioGroup:  | onChange.*",
      "MultiSelect:  | onChange.*",
      "FileUpload:  | onChange.*",
      "Modal: children.* | onClose.*",
      "Button:  | onClick.*",
      "Navbar: children.* | ",
      "SideNav: children.* | ",
      "Pagination:  | onChange.*",
      "Tooltip: children.* | ",
      "Accordion: items.*.children.* | ",
      "Slider:  | onChange.*",
      "Switch:  | onChange.*",
      "TimePicker:  | onChange.*",
      "DateTimePicker:  | onChange.*",
      "Combobox:  | onChange.*",
      "RichTextEditor:  | onChange.*",
      "Carousel: children.* | ",
      "Matrix:  | onCellClick.*",
      "Canvas:  | onClick.*",
      "Map:  | onMarkerClick.*",
      "Tick:  | actions.*",
      "KeyListener:  | keys.**.* keys.**.onKeyDown.* keys.**.onKeyUp.*",
      "WindowShell: toolbar.* sidebar.* children.* inspector.* statusBar.* | ",
      "Toolbar: children.* | ",
      "SourceList:  | onSelect.*",
      "SplitPane: children.* | ",
      "Inspector: sections.*.children.* | ",
      "ContextMenu:  | items.*.actions.*",
      "CommandPalette:  | commands.*.actions.* sources.*.actions.* onClose.*",
      "StatusBar: children.* trailing.* | ",
      "DropZone:  | onDrop.*",
    ]
  `);
  expect(envelopeActionSlots().map(path => path.join('.'))).toEqual([
    'meta.rarezaz.tray.clickAction.*',
    'meta.rarezaz.shortcuts.*.actions.*',
    'session.onCreate.*',
    'schedules.*.actions.*',
  ]);
  expect(slotsFor('__unknown')).toBeUndefined();
  expect(slotsFor('constructor')).toBeUndefined();
});

test('a node is visited before its descendants, and its actions after them', () => {
  const tabs = { type: 'Tabs', tabs: [{ children: [{ type: 'Text' }] }, { children: [{ type: 'Icon' }] }] };
  const keys = { 'Mod+S': [action('save')], 'a.b': { onKeyDown: [action('down')], onKeyUp: [action('up')] } };
  expect(
    visits({
      schedules: [{}, { actions: [5, null, action('late'), 'text', [action('nested')]] }],
      session: { onCreate: [action('first')] },
      pages: {
        home: { onMount: [action('mount')], children: [tabs, { type: 'KeyListener', keys }], type: 'Page' },
        none: { children: [{ type: 'Text' }] },
      },
    }),
  ).toEqual([
    'Page pages.home',
    'Tabs pages.home.children[0]',
    'Text pages.home.children[0].tabs[0].children[0]',
    'Icon pages.home.children[0].tabs[1].children[0]',
    'KeyListener pages.home.children[1]',
    'save pages.home.children[1].keys.Mod+S[0]',
    'down pages.home.children[1].keys.a.b.onKeyDown[0]',
    'up pages.home.children[1].keys.a.b.onKeyUp[0]',
    'mount pages.home.onMount[0]',
    'first session.onCreate[0]',
    'late schedules[1].actions[2]',
    'nested schedules[1].actions[4][0]',
  ]);
});

test('stray children count only below types outside the catalog', () => {
  const children = [{ type: 'Icon' }];
  expect(visits(page({ type: 'Text', children }, { type: 'Hologram', children, onClick: [action('go')] }))).toEqual([
    'Page pages.home',
    'Text pages.home.children[0]',
    'Hologram pages.home.children[1]',
    'Icon pages.home.children[1].children[0]',
  ]);
});

test('menus are followed for nine levels', () => {
  const nested = (levels: number): object => ({
    actions: [action(`level${levels}`)],
    ...(levels > 1 && { items: [nested(levels - 1)] }),
  });
  const rarezaz = {
    menuBar: [null, { items: [nested(10)] }],
    tray: { menu: [nested(1)], clickAction: 'toggleWindow' },
  };
  const seen = visits({ pages: [{ type: 'Page' }], meta: { rarezaz } });
  expect(seen).toHaveLength(10);
  expect(seen[0]).toBe('level10 meta.rarezaz.menuBar[1].items[0].actions[0]');
  expect(seen.slice(-2)).toEqual([
    `level2 meta.rarezaz.menuBar[1].items[0]${'.items[0]'.repeat(8)}.actions[0]`,
    'level1 meta.rarezaz.tray.menu[0].actions[0]',
  ]);
  expect(visits({ meta: { rarezaz: { tray: { clickAction: [action('a'), action('b')] } } } })).toEqual([
    'a meta.rarezaz.tray.clickAction[0]',
    'b meta.rarezaz.tray.clickAction[1]',
  ]);
  for (const spec of [null, 'text', [page()]]) expect(visits(spec)).toEqual([]);
});

test('only the children of a replacement are walked', () => {
  const spec = page({ type: 'Tabs', children: [{ type: 'Icon' }], tabs: [{ children: [{ type: 'Text' }] }] });
  const seen: string[] = [];
  walkRawSpec(spec, {
    component(node, { replace }) {
      seen.push(node.type);
      if (node.type !== 'Tabs') return;
      replace('first');
      replace({ type: 'Tabs', children: node.children, tabs: node.tabs });
    },
  });
  expect(seen).toEqual(['Page', 'Tabs', 'Icon']);
});
