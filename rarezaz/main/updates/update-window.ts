import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import { bringToFront } from '#rarezaz/shell/bring-to-front.ts';
import type { DesktopShell, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { hostBackgroundColor, type LinkRule } from '../windows/windows.ts';

/** Keeps the indicator visible at 0%. */
const MIN_PROGRESS = 0.01;

export interface UpdateWindowOptions {
  readonly shell: DesktopShell;
  readonly linkRule: LinkRule;
  readonly title: string;
  readonly onFocus: () => void;
}

/** The single "Software Update" window. While it is open, the taskbar shows the download's progress. */
export class UpdateWindow {
  readonly #options: UpdateWindowOptions;
  #window: ShellWindow | undefined;

  constructor(options: UpdateWindowOptions) {
    this.#options = options;
  }

  isVisible(): boolean {
    return this.#window?.isVisible === true && !this.#window.isMinimized;
  }

  /** Brings the window to the front, creating it if needed. */
  show(): void {
    if (this.#window) bringToFront(this.#window);
    else this.#window = this.#create();
  }

  onState(state: UpdateState): void {
    this.#window?.setProgress(state.phase === 'downloading' ? Math.max(state.percent / 100, MIN_PROGRESS) : undefined);
  }

  #create(): ShellWindow {
    const { shell, linkRule, title, onFocus } = this.#options;
    const window = shell.createWindow({
      ...linkRule,
      mayNavigate: () => false,
      query: { panel: 'update' },
      title,
      width: 460,
      height: 180,
      sizeOfPage: true,
      centered: true,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullScreenable: false,
      showWhenPainted: true,
      menuBarHidden: true,
      backgroundColor: hostBackgroundColor(shell),
    });
    window.on('focus', onFocus);
    // Forgotten before it is gone: a progress event in between would leave the indicator stuck.
    const forget = () => {
      if (this.#window !== window) return;
      this.#window = undefined;
      window.setProgress(undefined);
    };
    window.on('closing', forget);
    window.on('closed', forget);
    return window;
  }
}
