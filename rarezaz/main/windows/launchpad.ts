import type { DesktopShell, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { navigate } from './page-events.ts';
import { bringToFront, createMainWindow, type LinkRule } from './windows.ts';

/** The single home window, which lists the apps. */
export class Launchpad {
  readonly #shell: DesktopShell;
  readonly #linkRule: LinkRule;
  readonly #onFocus: () => void;
  #window: ShellWindow | undefined;

  constructor(shell: DesktopShell, linkRule: LinkRule, onFocus: () => void) {
    this.#shell = shell;
    this.#linkRule = linkRule;
    this.#onFocus = onFocus;
  }

  /** Focuses the launchpad, creating it if needed, and navigates to `route`. */
  open(route?: string): ShellWindow {
    const existing = this.#window;
    if (existing && !existing.isDestroyed) {
      bringToFront(existing);
      if (route !== undefined) navigate(existing.page, route);
      return existing;
    }
    const window = createMainWindow(this.#shell, this.#linkRule, route);
    window.on('focus', this.#onFocus);
    window.on('closed', () => {
      if (this.#window === window) this.#window = undefined;
    });
    this.#window = window;
    return window;
  }
}
