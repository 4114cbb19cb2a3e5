import type { Menu, Menus, PlainMenu, ShellWindow, StandardLabel, WindowItem } from '../desktop-shell.ts';
import type { BrowserWindow } from './browser-window.ts';
import { type Checkbox, type RenderedMenu, renderMenu } from './menu-entries.ts';

interface MenuOwner {
  readonly allWindows: readonly BrowserWindow[];
  readonly focusedWindow: BrowserWindow | undefined;
  quit(): Promise<void>;
}

/** Decides which menu bar each window shows, and carries out the standard items. */
export class BrowserMenus implements Menus {
  readonly #shell: MenuOwner;
  readonly #windowMenus = new WeakMap<ShellWindow, Menu>();
  /** The state of the check boxes that the user has clicked. */
  readonly #checked = new WeakMap<Checkbox, boolean>();
  #applicationMenu: Menu | undefined;
  #labelOf = (name: StandardLabel): string => name;

  constructor(shell: MenuOwner) {
    this.#shell = shell;
  }

  setStandardLabels(labelOf: (name: StandardLabel) => string): void {
    this.#labelOf = labelOf;
  }

  setApplicationMenu(menu: Menu): void {
    this.#applicationMenu = menu;
    this.#showAllBars();
  }

  setWindowMenu(window: ShellWindow, menu: Menu): void {
    this.#windowMenus.set(window, menu);
    for (const each of this.#shell.allWindows) if (each === window) this.showBar(each);
  }

  popup(
    menu: PlainMenu,
    { window = this.#shell.focusedWindow, onClose = () => {} }: Parameters<Menus['popup']>[1],
  ): void {
    const target = this.#shell.allWindows.find(each => each === window);
    // Without a window there is no page to display the menu in.
    if (target) target.menus.popup(this.#render(menu, target), onClose);
    else onClose();
  }

  showBar(window: BrowserWindow): void {
    const menu = this.#windowMenus.get(window) ?? this.#applicationMenu;
    if (menu && !window.options.menuBarHidden) window.setMenuBar(this.#render(menu, window));
  }

  #showAllBars(): void {
    for (const window of this.#shell.allWindows) this.showBar(window);
  }

  #render(menu: Menu, window: BrowserWindow): RenderedMenu {
    const isChecked = (item: Checkbox) => this.#checked.get(item) ?? item.checked;
    return renderMenu(menu, {
      labelOf: this.#labelOf,
      runStandardItem: role => void STANDARD_ACTIONS[role](window, this.#shell),
      isChecked,
      toggle: item => {
        this.#checked.set(item, !isChecked(item));
        this.#showAllBars();
        item.click(isChecked(item));
      },
    });
  }
}

/** The DevTools protocol reaches the editor's and the browser's commands only through key events. */
const sendKey = (event: object) => async (window: BrowserWindow) => {
  const session = await window.session;
  await session.trySend('Input.dispatchKeyEvent', { ...event, type: 'rawKeyDown' });
  await session.trySend('Input.dispatchKeyEvent', { ...event, type: 'keyUp', commands: [] });
};

const edit = (command: string) => sendKey({ commands: [command] });

const PRIMARY_MODIFIER = process.platform === 'darwin' ? 4 : 2;
/** Without a native key code, an event reaches only the page and never the browser's own shortcuts. */
const zoom = (key: string, code: string, keyCode: number) =>
  sendKey({ key, code, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode, modifiers: PRIMARY_MODIFIER });

/** None of these rejects. */
const STANDARD_ACTIONS: Readonly<Record<WindowItem, (window: BrowserWindow, shell: MenuOwner) => unknown>> = {
  quit: (_window, shell) => shell.quit(),
  closeWindow: window => window.close(),
  reload: async window => (await window.session).trySend('Page.reload'),
  toggleDeveloperTools: window => window.toggleDevTools(),
  actualSize: zoom('0', 'Digit0', 48),
  zoomIn: zoom('=', 'Equal', 187),
  zoomOut: zoom('-', 'Minus', 189),
  toggleFullScreen: window => window.toggleState('fullscreen'),
  minimize: window => window.minimize(),
  zoom: window => window.toggleState('maximized'),
  undo: edit('undo'),
  redo: edit('redo'),
  cut: edit('cut'),
  copy: edit('copy'),
  paste: edit('paste'),
  selectAll: edit('selectAll'),
};
