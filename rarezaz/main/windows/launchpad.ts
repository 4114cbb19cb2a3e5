import { bringToFront } from '#rarezaz/shell/bring-to-front.ts';
import type { DesktopShell, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { BoundsSchema } from '../apps/install-records.ts';
import { readJsonFile, writeJsonFile } from '../json-file.ts';
import { navigate } from './page-events.ts';
import { rememberBounds } from './remember-bounds.ts';
import { createMainWindow, type LinkRule } from './windows.ts';

/** The single home window, which lists the apps. */
export class Launchpad {
  readonly #shell: DesktopShell;
  readonly #linkRule: LinkRule;
  readonly #boundsFile: string;
  readonly #onFocus: () => void;
  #window: ShellWindow | undefined;

  constructor(shell: DesktopShell, linkRule: LinkRule, boundsFile: string, onFocus: () => void) {
    this.#shell = shell;
    this.#linkRule = linkRule;
    this.#boundsFile = boundsFile;
    this.#onFocus = onFocus;
  }

  /** Focuses the launchpad, creating it if needed, and navigates to `route`. */
  open(route?: string): ShellWindow {
    const existing = this.#window;
    if (existing && !existing.isDestroyed && !existing.isClosing) {
      bringToFront(existing);
      if (route !== undefined) navigate(existing.page, route);
      return existing;
    }
    const { data: lastBounds } = BoundsSchema.safeParse(readJsonFile(this.#boundsFile));
    const window = createMainWindow(this.#shell, this.#linkRule, route, lastBounds);
    rememberBounds(window, bounds => writeJsonFile(this.#boundsFile, bounds));
    window.on('focus', this.#onFocus);
    window.on('closed', () => {
      if (this.#window === window) this.#window = undefined;
    });
    this.#window = window;
    return window;
  }
}
