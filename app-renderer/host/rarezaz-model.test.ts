import { expect, test } from 'vitest';
import type { AppRarezaz } from '#platform/dsl/document/rarezaz.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { buildRarezazModel } from './rarezaz-model.ts';

const go = (to: string): ActionList => [{ type: 'navigate', to }];

/** Expressions are looked up in `values`; missing ones throw. */
function build(declared: AppRarezaz | undefined, values: Record<string, unknown> = {}) {
  const read = (text: string) => {
    if (!Object.hasOwn(values, text)) throw new Error(text);
    return values[text];
  };
  const localize = (text: unknown) => `<${typeof text === 'string' ? text : 'map'}>`;
  const { model, commands } = buildRarezazModel(declared, { localize, evaluate: read, interpolate: read });
  return { ...model, commands: Object.fromEntries(commands) };
}

test('each menu item with actions gets a command', () => {
  const menuBar: AppRarezaz['menuBar'] = [
    {
      label: 'File',
      items: [{ label: 'New', accelerator: 'Ctrl+N', actions: go('new') }, { separator: true }, { label: 'Idle' }],
    },
    {
      label: { en: 'More' },
      items: [
        {
          label: 'Sub',
          enabled: 'no',
          actions: go('ignored'),
          items: [
            { label: 'A', actions: [] },
            { label: 'B', enabled: 'yes', actions: go('b') },
            { label: 'C', enabled: 'fails', actions: go('c') },
          ],
        },
      ],
    },
  ];
  expect(build({ menuBar }, { yes: 1, no: 0 })).toEqual({
    menuBar: [
      {
        label: '<File>',
        items: [
          { id: 'menu:0.0', label: '<New>', accelerator: 'Ctrl+N', enabled: true },
          { separator: true },
          { label: '<Idle>', enabled: false },
        ],
      },
      {
        label: '<map>',
        items: [
          {
            label: '<Sub>',
            enabled: false,
            items: [
              { label: '<A>', enabled: false },
              { id: 'menu:1.0.1', label: '<B>', enabled: true },
              { id: 'menu:1.0.2', label: '<C>', enabled: false },
            ],
          },
        ],
      },
    ],
    shortcuts: [],
    dockBadge: '',
    commands: { 'menu:0.0': go('new'), 'menu:1.0.1': go('b'), 'menu:1.0.2': go('c') },
  });
});

test.each([
  [{ clickAction: 'toggleWindow' as const }, { click: 'toggleWindow' }, {}],
  [
    { icon: '', menu: [{ label: 'A', actions: go('a') }] },
    { menu: [{ id: 'tray.0', label: '<A>', enabled: true }], click: 'toggleWindow' },
    { 'tray.0': go('a') },
  ],
  [{ icon: 'i.png', clickAction: go('t') }, { icon: 'i.png', click: 'tray:click' }, { 'tray:click': go('t') }],
  [{ clickAction: [] }, { click: 'tray:click' }, {}],
])('the tray %j', (tray, expected, commands) => {
  expect(build({ tray })).toEqual({ tray: expected, shortcuts: [], dockBadge: '', commands });
});

test('shortcuts, window and settings are passed on', () => {
  const settings = {
    window: { titleBar: 'inset' as const },
    singleInstance: false,
    launchAtLogin: false,
  };
  const shortcuts = [
    { accelerator: 'Ctrl+K', scope: 'global' as const, actions: go('k') },
    { accelerator: 'F1', scope: 'window' as const, actions: [] },
  ];
  expect(build({ ...settings, shortcuts, permissions: { shell: true } })).toEqual({
    ...settings,
    shortcuts: [
      { id: 'shortcut:0', accelerator: 'Ctrl+K', scope: 'global' },
      { id: 'shortcut:1', accelerator: 'F1', scope: 'window' },
    ],
    dockBadge: '',
    commands: { 'shortcut:0': go('k'), 'shortcut:1': [] },
  });
  expect(build(undefined)).toEqual({ shortcuts: [], dockBadge: '', commands: {} });
});

test.each([
  [3, '3'],
  [4.7, '4'],
  [' 120 ', '120'],
  ['4.7', ''],
  [0, ''],
  [-1, ''],
  [null, ''],
  [Number.POSITIVE_INFINITY, ''],
])('a badge of %j', (value, badge) => {
  expect(build({ dockBadge: 'state.n' }, { 'state.n': value }).dockBadge).toBe(badge);
  expect(build({ dockBadge: '{{ n }}' }, { '{{ n }}': value }).dockBadge).toBe(badge);
});

test('a badge expression that throws gives no badge', () => expect(build({ dockBadge: 'x' }).dockBadge).toBe(''));
