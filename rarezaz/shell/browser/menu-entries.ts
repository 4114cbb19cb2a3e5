import { type ParsedAccelerator, parseAccelerator } from '#platform/runtime/accelerator.ts';
import type { MenuEntry } from '#rarezaz/bridge/menus/menu-protocol.ts';
import type { Menu, MenuItem, StandardLabel, WindowItem } from '../desktop-shell.ts';
import { keysymOf } from '../key-names.ts';

/** A menu as the page displays it, and what its entries do. */
export interface RenderedMenu {
  readonly entries: readonly MenuEntry[];
  /** By entry id. */
  readonly actions: ReadonlyMap<number, () => void>;
  /** In menu order. */
  readonly accelerators: readonly { readonly keys: ParsedAccelerator; readonly run: () => void }[];
}

export type Checkbox = Extract<MenuItem, { type: 'checkbox' }>;

export interface MenuEnvironment {
  labelOf(name: StandardLabel): string;
  runStandardItem(role: WindowItem): void;
  isChecked(item: Checkbox): boolean;
  toggle(item: Checkbox): void;
}

/** `isBuiltIn` marks the keys that Chromium handles itself, and that a menu only displays. */
const STANDARD_KEYS: Readonly<Record<WindowItem, { readonly accelerator?: string; readonly isBuiltIn?: true }>> = {
  quit: { accelerator: 'CmdOrCtrl+Q' },
  closeWindow: { accelerator: 'CmdOrCtrl+W', isBuiltIn: true },
  reload: { accelerator: 'CmdOrCtrl+R' },
  toggleDeveloperTools: { accelerator: 'CmdOrCtrl+Shift+I' },
  actualSize: { accelerator: 'CmdOrCtrl+0', isBuiltIn: true },
  zoomIn: { accelerator: 'CmdOrCtrl+Plus', isBuiltIn: true },
  zoomOut: { accelerator: 'CmdOrCtrl+-', isBuiltIn: true },
  toggleFullScreen: { accelerator: 'F11', isBuiltIn: true },
  minimize: { accelerator: 'CmdOrCtrl+M' },
  zoom: {},
  undo: { accelerator: 'CmdOrCtrl+Z', isBuiltIn: true },
  redo: { accelerator: 'CmdOrCtrl+Shift+Z', isBuiltIn: true },
  cut: { accelerator: 'CmdOrCtrl+X', isBuiltIn: true },
  copy: { accelerator: 'CmdOrCtrl+C', isBuiltIn: true },
  paste: { accelerator: 'CmdOrCtrl+V', isBuiltIn: true },
  selectAll: { accelerator: 'CmdOrCtrl+A', isBuiltIn: true },
};

const isWindowItem = (role: string): role is WindowItem => Object.hasOwn(STANDARD_KEYS, role);

const standard = (...roles: readonly (WindowItem | '-')[]): Menu =>
  roles.map(role => (role === '-' ? { type: 'separator' } : { type: 'standard', role }));

const STANDARD_MENUS = {
  edit: standard('undo', 'redo', '-', 'cut', 'copy', 'paste', '-', 'selectAll'),
  window: standard('minimize', 'zoom', '-', 'closeWindow'),
  help: [],
};

let lastId = 0;

export function renderMenu(menu: Menu, environment: MenuEnvironment): RenderedMenu {
  const actions = new Map<number, () => void>();
  const accelerators: RenderedMenu['accelerators'][number][] = [];

  /** `isReachable` is false below a disabled submenu, whose accelerators must not fire. */
  function render(item: MenuItem, isReachable: boolean): MenuEntry | undefined {
    const id = ++lastId;
    if (item.type === 'separator') return { id, role: 'separator', label: '', enabled: false };
    const label = 'label' in item ? item.label : '';
    const enabled = !('enabled' in item) || item.enabled !== false;
    const entry = { id, role: 'menuitem', label, enabled } as const;

    const leaf = (run?: () => void, accelerator = '', isBuiltIn = false): MenuEntry => {
      const keys = parseAccelerator(accelerator, process.platform);
      if (run) actions.set(id, run);
      if (run && keys && enabled && isReachable && !isBuiltIn) accelerators.push({ keys, run });
      return { ...entry, ...(keys && { shortcut: shortcutLabel(keys) }) };
    };
    switch (item.type) {
      case 'item':
        return leaf(item.click, item.accelerator);
      case 'radio':
        return { ...leaf(item.click), role: 'menuitemradio', checked: item.checked };
      case 'checkbox':
        return {
          ...leaf(() => environment.toggle(item)),
          role: 'menuitemcheckbox',
          checked: environment.isChecked(item),
        };
      case 'submenu':
        return { ...entry, submenu: renderAll(item.items, isReachable && enabled) };
      case 'standard-menu': {
        const items = ('items' in item && item.items) || STANDARD_MENUS[item.role];
        return { ...entry, label: environment.labelOf(item.role), submenu: renderAll(items, isReachable) };
      }
      case 'standard': {
        const { role } = item;
        if (!isWindowItem(role)) return undefined;
        const { accelerator, isBuiltIn } = STANDARD_KEYS[role];
        const run = () => environment.runStandardItem(role);
        return { ...leaf(run, accelerator, isBuiltIn), label: environment.labelOf(role) };
      }
    }
  }

  /** Drops leading, trailing and repeated separators. */
  function renderAll(items: Menu, isReachable: boolean): MenuEntry[] {
    const entries = items.flatMap(item => render(item, isReachable) ?? []);
    const isItem = (entry: MenuEntry | undefined) => entry !== undefined && entry.role !== 'separator';
    const first = entries.findIndex(isItem);
    return entries.filter((entry, index) => isItem(entry) || (index > first && isItem(entries[index + 1])));
  }

  return { entries: renderAll(menu, true), actions, accelerators };
}

function shortcutLabel({ key, ctrl, alt, shift, meta }: ParsedAccelerator): string {
  const name = /^\S$/.test(key) ? key : (keysymOf(key)?.name.replace('_', ' ') ?? key);
  const modifiers = [ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift', meta && 'Super'].filter(Boolean);
  return [...modifiers, name.charAt(0).toUpperCase() + name.slice(1)].join('+');
}
