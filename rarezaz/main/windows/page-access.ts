import type { ShellPage } from '#rarezaz/shell/desktop-shell.ts';

/** What interprets an app's document: the running app, or the Builder with its preview. */
type AppScreen = 'app' | 'builder';

interface ShownApp {
  readonly appId: string;
  readonly screen: AppScreen;
}

/**
 * Which apps each page may reach. A page that interprets an app's document counts as that app, whatever it says about
 * itself.
 */
export class PageAccess {
  /** Outlives the window's entry in `AppWindows`: a closing window must not pass for the launchpad. */
  readonly #appWindows = new WeakMap<ShellPage, ShownApp>();
  /** By document id, for the launchpad's window: only a reload removes the scripts that an app may have left there. */
  readonly #shown = new Map<string, ShownApp>();

  /** Binds a new window to an app permanently. */
  assign(page: ShellPage, appId: string): void {
    this.#appWindows.set(page, { appId, screen: 'app' });
  }

  /** Called before a page gets the app's document. */
  show(page: ShellPage, appId: string, screen: AppScreen): void {
    if (!this.#of(page)) this.#shown.set(page.documentId, { appId, screen });
  }

  /** The only app that the page may reach. Undefined for the launchpad's own screen, which may reach all. */
  appOf(page: ShellPage): string | undefined {
    return this.#of(page)?.appId;
  }

  mayAccess(page: ShellPage, appId: string): boolean {
    return (this.appOf(page) ?? appId) === appId;
  }

  /** Whether the page shows the launchpad, the Builder or the update panel. */
  isHostScreen(page: ShellPage): boolean {
    return this.#of(page)?.screen !== 'app';
  }

  #of(page: ShellPage): ShownApp | undefined {
    return this.#appWindows.get(page) ?? this.#shown.get(page.documentId);
  }
}
