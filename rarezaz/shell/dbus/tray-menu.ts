import type { InterfaceDefinition } from 'dbus-native';
import { parseAccelerator } from '#platform/runtime/accelerator.ts';
import type { PlainMenu, PlainMenuItem } from '../desktop-shell.ts';
import { keysymOf } from '../key-names.ts';
import { runCallback } from '../run-callback.ts';
import { busText, dictionary, type Variant } from './session-bus.ts';

export const MENU_INTERFACE = 'com.canonical.dbusmenu';

const ROOT_ID = 0;
const LAYOUT = '(ia{sv}av)';

interface MenuNode {
  readonly item: PlainMenuItem;
  readonly childIds: readonly number[];
}

/** A tray icon's menu, as the dbusmenu protocol serves it to the panel. */
export class TrayMenu {
  revision = 0;
  readonly #nodes = new Map<number, MenuNode>();
  #lastId = ROOT_ID;

  constructor() {
    this.set([]);
  }

  /** Items get fresh ids, so that a click in an outdated menu can't trigger another item. */
  set(items: PlainMenu): void {
    this.revision++;
    this.#nodes.clear();
    this.#add({ type: 'submenu', label: '', items }, ROOT_ID);
  }

  readonly definition: InterfaceDefinition = {
    name: MENU_INTERFACE,
    properties: { Version: { type: 'u', access: 'read', value: 3 } },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
    methods: {
      GetLayout: {
        in: { id: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: LAYOUT },
        handler: ({ id, depth }) => ({ revision: this.revision, layout: this.#layout(id, depth) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        handler: ({ ids }: { ids: number[] }) =>
          (ids.length > 0 ? ids : [...this.#nodes.keys()]).map(id => [id, this.#properties(id)]),
      },
      // Panels use either the single or the group form of these two.
      Event: {
        in: { id: 'i', type: 's', data: 'v', time: 'u' },
        handler: ({ id, type }) => this.#onEvent(id, type),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknownIds: 'ai' },
        handler: ({ events }: { events: [id: number, type: string][] }) => {
          for (const [id, type] of events) this.#onEvent(id, type);
          return [];
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needsUpdate: 'b' }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updatedIds: 'ai', unknownIds: 'ai' },
        handler: () => ({ updatedIds: [], unknownIds: [] }),
      },
    },
  };

  #add(item: PlainMenuItem, id = ++this.#lastId): number {
    this.#nodes.set(id, { item, childIds: item.type === 'submenu' ? item.items.map(child => this.#add(child)) : [] });
    return id;
  }

  /** A negative depth means all levels. */
  #layout(id: number, depth: number): unknown[] {
    const childIds = depth === 0 ? [] : (this.#nodes.get(id)?.childIds ?? []);
    return [id, this.#properties(id), childIds.map((child): Variant => [LAYOUT, this.#layout(child, depth - 1)])];
  }

  #properties(id: number) {
    const item = this.#nodes.get(id)?.item;
    if (!item) return [];
    if (item.type === 'separator') return dictionary({ type: ['s', 'separator'] });
    return dictionary({
      // A single underscore marks a mnemonic.
      label: ['s', busText(item.label).replaceAll('_', '__')],
      enabled: ['b', item.enabled !== false],
      ...(item.type === 'submenu'
        ? { 'children-display': ['s', 'submenu'] }
        : { shortcut: shortcut(item.accelerator) }),
    });
  }

  #onEvent(id: number, type: string): void {
    const item = this.#nodes.get(id)?.item;
    if (type === 'clicked' && item?.type === 'item' && item.enabled !== false) runCallback(item.click);
  }
}

function shortcut(accelerator = ''): Variant | undefined {
  const keys = parseAccelerator(accelerator, 'linux');
  const keysym = keys && keysymOf(keys.key);
  if (!keys || !keysym) return undefined;
  const modifiers = [keys.ctrl && 'Control', keys.alt && 'Alt', keys.shift && 'Shift', keys.meta && 'Super'];
  return ['aas', [[...modifiers.filter(Boolean), keysym.name]]];
}
