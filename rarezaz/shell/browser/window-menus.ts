import { inputMatchesAccelerator } from '#platform/runtime/accelerator.ts';
import type { MenuClosed, MenuCommand } from '#rarezaz/bridge/menus/menu-protocol.ts';
import type { KeyCombination } from '../desktop-shell.ts';
import { runCallback } from '../run-callback.ts';
import type { RenderedMenu } from './menu-entries.ts';

const OPEN_BAR_KEYS = { key: 'f10', ctrl: false, meta: false, shift: false, alt: false };

let lastPopupId = 0;

/** The host's end of the menus that one window's page displays. */
export class WindowMenus {
  readonly #send: (command: MenuCommand) => void;
  #bar: RenderedMenu | undefined;
  #popup: { readonly id: number; readonly menu: RenderedMenu; readonly onClose: () => void } | undefined;

  constructor(send: (command: MenuCommand) => void) {
    this.#send = send;
  }

  /** The keys that the window must report to `onAccelerator`. */
  get accelerators(): readonly KeyCombination[] {
    return this.#bindings.map(({ keys: { ctrl, ...rest } }) => ({ ...rest, control: ctrl }));
  }

  get #bindings(): RenderedMenu['accelerators'] {
    const openBar = { keys: OPEN_BAR_KEYS, run: () => this.#send({ kind: 'open-bar' }) };
    return this.#bar ? [...this.#bar.accelerators, openBar] : [];
  }

  setBar(menu: RenderedMenu): void {
    this.#bar = menu;
    this.#send({ kind: 'set-bar', entries: menu.entries });
  }

  popup(menu: RenderedMenu, onClose: () => void): void {
    this.endPopup();
    this.#popup = { id: ++lastPopupId, menu, onClose };
    this.#send({ kind: 'open-popup', popup: this.#popup.id, entries: menu.entries });
  }

  /** A new document has neither the bar nor the previous document's context menu. */
  onNewDocument(): void {
    this.endPopup();
    if (this.#bar) this.setBar(this.#bar);
  }

  onAccelerator(input: KeyCombination): void {
    runCallback(this.#bindings.find(({ keys }) => inputMatchesAccelerator(keys, input))?.run);
  }

  onMenuClosed({ popup, choice }: MenuClosed): void {
    if (popup !== undefined && popup !== this.#popup?.id) return;
    const menu = popup === undefined ? this.#bar : this.#popup?.menu;
    if (choice !== undefined) runCallback(menu?.actions.get(choice));
    if (popup !== undefined && popup === this.#popup?.id) this.endPopup();
  }

  endPopup(): void {
    const onClose = this.#popup?.onClose;
    this.#popup = undefined;
    runCallback(onClose);
  }
}
