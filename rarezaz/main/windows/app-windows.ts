import { Emitter } from '#base/emitter.ts';
import { type RarezazSessionMode, resolveSessionsMode } from '#platform/dsl/document/rarezaz.ts';
import { bringToFront } from '#rarezaz/shell/bring-to-front.ts';
import type { DesktopShell, ShellPage, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import type { AppSessions } from '../apps/app-sessions.ts';
import type { AppStore } from '../apps/app-store.ts';
import type { PageAccess } from './page-access.ts';
import { navigate } from './page-events.ts';
import { rememberBounds } from './remember-bounds.ts';
import { createAppWindow, type LinkRule } from './windows.ts';

export interface AppWindowsOptions {
  readonly shell: DesktopShell;
  readonly apps: AppStore;
  readonly sessions: AppSessions;
  readonly access: PageAccess;
  readonly linkRule: LinkRule;
  /** The service's origin, where web apps are opened. */
  readonly cloudUrl: string;
}

export interface OpenedWindow {
  readonly window: ShellWindow;
  readonly appId: string;
  readonly sessionId: string;
  readonly mode: RarezazSessionMode;
}

interface OpenWindow {
  readonly appId: string;
  readonly window: ShellWindow;
  /** See `keyOf`. */
  readonly key: string;
  /** Opening the app again shows this window. */
  readonly isReused: boolean;
  /** What was installed when the window's page was loaded. */
  content: string | undefined;
}

interface AppWindowsEvents {
  /** A window opened or closed. */
  changed: [];
  /** A new window opened. Not emitted when an existing one is focused. */
  opened: [opened: OpenedWindow];
}

/** The windows in which installed apps run. */
export class AppWindows extends Emitter<AppWindowsEvents> {
  readonly #windows = new Set<OpenWindow>();
  readonly #options: AppWindowsOptions;

  constructor(options: AppWindowsOptions) {
    super();
    this.#options = options;
  }

  /** Focuses the app's window, or opens a new one if it has none or allows several. */
  async open(appId: string, sessionId?: string): Promise<ShellWindow> {
    const { shell, apps, sessions, cloudUrl, linkRule } = this.#options;
    const meta = await apps.rarezazMeta(appId);
    if (!meta) throw new Error('app is not installed');
    if (meta.target !== 'rarezaz') {
      await shell.openExternal(`${cloudUrl}/apps/${encodeURIComponent(appId)}`);
      throw new Error('web apps run in the browser');
    }

    const { name: title, rarezaz } = meta;
    const session = await sessions.resolveSessionId(appId, sessionId);
    const mode = resolveSessionsMode(rarezaz, meta.sessionMode);
    const perSession = mode === 'documents';
    const perOpening = !perSession && rarezaz?.singleInstance === false;
    const remembersBounds = rarezaz?.window?.remember !== false;
    const saved = remembersBounds && !perSession ? apps.windowBounds(appId) : null;
    const route = `/app/${encodeURIComponent(appId)}/s/${encodeURIComponent(session)}`;

    // No `await` from here on, so that concurrent calls share one window.
    const key = perSession ? keyOf(appId, session) : keyOf(appId);
    const existing = this.#shown().find(each => each.key === key)?.window;
    if (existing) {
      if (sessionId !== undefined && !perSession) navigate(existing.page, route);
      bringToFront(existing);
      return existing;
    }
    // A second window at the saved position would hide the first one.
    const isSecond = this.#shown().some(each => each.appId === appId);
    const bounds = saved && isSecond ? { width: saved.width, height: saved.height } : saved;
    const window = createAppWindow(shell, linkRule, { route, title, window: rarezaz?.window, bounds });
    this.#register(perOpening ? keyOf(appId, window.id) : key, appId, window, !perOpening);
    if (remembersBounds) rememberBounds(window, bounds => apps.setWindowBounds(appId, bounds));
    this.emit('opened', { window, appId, sessionId: session, mode });
    this.emit('changed');
    return window;
  }

  /** Resolves once the page may load its session, which a window that the user has just closed may still be saving. */
  async untilSaved(page: ShellPage): Promise<void> {
    const live = this.#live();
    const key = live.find(({ window }) => window.page === page)?.key;
    const closing = live.filter(each => each.key === key && each.window.isClosing);
    await Promise.all(closing.map(({ window }) => new Promise<void>(resolve => window.on('closed', resolve))));
  }

  async newSession(appId: string): Promise<void> {
    const { id } = await this.#options.sessions.createSession(appId);
    await this.open(appId, id);
  }

  /** The app counts as closed immediately, before its windows have finished closing. */
  closeAll(appId: string): void {
    for (const entry of this.#windows) {
      if (entry.appId !== appId) continue;
      this.#windows.delete(entry);
      entry.window.close();
    }
  }

  runningAppIds(): string[] {
    return [...new Set(this.#live().map(({ appId }) => appId))];
  }

  /** Whether a window keeps another version than the installed one. */
  hasOldWindow(appId: string): boolean {
    return this.#oldWindows(appId).length > 0;
  }

  /** Whether `open` would show an older version. */
  reusesOldWindow(appId: string): boolean {
    return this.#oldWindows(appId).some(({ isReused }) => isReused);
  }

  /** Whether the page belongs to an app window rather than the launchpad. */
  isAppWindow(pageId: number): boolean {
    return this.#live().some(({ window }) => window.page.id === pageId);
  }

  #oldWindows(appId: string): OpenWindow[] {
    const installed = this.#options.apps.installedContent(appId);
    return this.#shown().filter(each => each.appId === appId && each.content !== installed);
  }

  #live() {
    return [...this.#windows].filter(({ window }) => !window.isDestroyed);
  }

  /** Without those that the user has closed, and whose pages may still be saving. */
  #shown() {
    return this.#live().filter(({ window }) => !window.isClosing);
  }

  #register(key: string, appId: string, window: ShellWindow, isReused: boolean): void {
    const { apps } = this.#options;
    const entry: OpenWindow = { appId, window, key, isReused, content: apps.installedContent(appId) };
    this.#windows.add(entry);
    window.on('loaded', () => {
      entry.content = apps.installedContent(appId);
    });
    this.#options.access.assign(window.page, appId);
    window.on('closed', () => {
      this.#windows.delete(entry);
      this.emit('changed');
    });
  }
}

/**
 * Keys a window by app, plus session or window id if it can have several. JSON, because ids may contain any character.
 */
const keyOf = (appId: string, part?: string | number): string => JSON.stringify([appId, part]);
