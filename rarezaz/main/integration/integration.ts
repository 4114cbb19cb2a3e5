import { TaskQueue } from '#base/keyed-queue.ts';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { dockBadgeCount, type RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';
import { LOGIN_ARGUMENT } from '#rarezaz/shared/product.ts';
import { bringToFront } from '#rarezaz/shell/bring-to-front.ts';
import type { DesktopShell, Menu, ShellPage, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import type { AppStore } from '../apps/app-store.ts';
import { inBackground, warnOnFailure } from '../background.ts';
import type { OpenedWindow } from '../windows/app-windows.ts';
import { sendEvent } from '../windows/page-events.ts';
import { AppGlobalShortcuts, captureWindowShortcuts } from './app-shortcuts.ts';
import { AppTray } from './app-tray.ts';
import type { SendCommand } from './command-menu.ts';

export interface IntegrationOptions {
  readonly shell: DesktopShell;
  readonly store: Pick<AppStore, 'setLaunchAtLogin' | 'launchAtLoginApps'>;
  /** Newest first. */
  readonly listSessions: (appId: string) => Promise<readonly SessionSummary[]>;
  readonly hostMenu: () => Menu;
  readonly windowMenu: (source: WindowMenuSource) => Menu;
}

/** What an app window's menu bar is built from. */
export interface WindowMenuSource extends Readonly<Pick<WindowEntry, 'appId' | 'sessionId' | 'mode' | 'model'>> {
  readonly sessions: readonly SessionSummary[];
  readonly send: SendCommand;
}

/** `sessionId` is the session that the window was opened with. */
interface WindowEntry extends Omit<OpenedWindow, 'window'> {
  readonly win: ShellWindow;
  model?: RarezazIntegrationModel | undefined;
  modelJson?: string;
}

const DOCK_BADGE_MAX = 99;

/**
 * Gives running apps their place on the desktop: menus, tray icon, shortcuts, dock badge and login item. Each app
 * window publishes a model of what it wants, and gets the user's choices back as `host:command` events.
 */
export class RarezazIntegration {
  readonly #options: IntegrationOptions;
  readonly #shell: DesktopShell;
  /** By page id, in attach order. */
  readonly #windows = new Map<number, WindowEntry>();
  /** By app id. Only apps with an entry here accept models. */
  readonly #trays = new Map<string, AppTray>();
  readonly #globalShortcuts: AppGlobalShortcuts;
  readonly #loginItemUpdates = new TaskQueue();
  #badge = '';

  constructor(options: IntegrationOptions) {
    this.#options = options;
    this.#shell = options.shell;
    this.#globalShortcuts = new AppGlobalShortcuts(options.shell.globalShortcuts);
  }

  /** Called for every new app window. */
  attach({ window: win, ...opened }: OpenedWindow): void {
    if (this.#windows.has(win.page.id)) return;
    const { appId } = opened;
    const entry = { ...opened, win };
    this.#windows.set(win.page.id, entry);
    this.#trays.getOrInsertComputed(appId, () => new AppTray(this.#shell.tray, appId));
    win.on('focus', () => this.#refreshMenu(entry));
    win.on('closed', () => this.#detach(entry));
    this.#refreshMenu(entry);
  }

  /** Ignores repeats, and models from any page that isn't a window of that app. */
  apply(sender: ShellPage, appId: string, model: RarezazIntegrationModel): void {
    const entry = this.#windows.get(sender.id);
    const tray = this.#trays.get(appId);
    const modelJson = JSON.stringify(model);
    if (entry?.appId !== appId || !tray || entry.modelJson === modelJson) return;
    entry.model = model;
    entry.modelJson = modelJson;

    const send: SendCommand = commandId => this.#send(entry, commandId);
    const sendToFocused: SendCommand = commandId =>
      this.#send(this.windowsOf(appId).find(({ win }) => win.isFocused) ?? entry, commandId);
    captureWindowShortcuts(entry.win, model.shortcuts, this.#shell.platform, send);
    inBackground('desktop', this.#globalShortcuts.replace(appId, model.shortcuts, sendToFocused));
    const trayOwner = { window: entry.win, send, click: () => this.#onTrayClick(entry) };
    if (model.tray) inBackground('desktop', tray.show(model.tray, trayOwner));
    else tray.remove();
    this.#updateBadge();
    if (model.launchAtLogin !== undefined) inBackground('desktop', this.#setLaunchAtLogin(appId, model.launchAtLogin));
    this.#refreshMenu(entry);
  }

  /** On macOS all windows share one menu bar; this gives it back to the host. */
  restoreHostMenu(): void {
    if (this.#isMac) this.#shell.menus?.setApplicationMenu(this.#options.hostMenu());
  }

  /** Called when an app has been removed. */
  forget(appId: string): void {
    this.#release(appId);
    this.#updateBadge();
    inBackground('desktop', this.#updateLoginItem());
  }

  /** The app's open windows, in attach order. */
  windowsOf(appId: string): readonly WindowEntry[] {
    const isOpen = ({ isDestroyed, isClosing }: ShellWindow) => !isDestroyed && !isClosing;
    return [...this.#windows.values()].filter(entry => entry.appId === appId && isOpen(entry.win));
  }

  dispose(): void {
    for (const appId of this.#trays.keys()) this.#release(appId);
    this.#shell.globalShortcuts?.unregisterAll();
  }

  get #isMac(): boolean {
    return this.#shell.platform === 'darwin';
  }

  #detach({ appId, win }: WindowEntry): void {
    this.#windows.delete(win.page.id);
    if (this.windowsOf(appId).length === 0) this.#release(appId);
    this.#updateBadge();
    if (!this.#shell.focusedWindow) this.restoreHostMenu();
  }

  #release(appId: string): void {
    this.#trays.get(appId)?.remove();
    this.#trays.delete(appId);
    inBackground('desktop', this.#globalShortcuts.release(appId));
  }

  /** Trays and global shortcuts outlive the window that declared them; the app's first open window then takes over. */
  #orFirstOpen(entry: WindowEntry): WindowEntry | undefined {
    const open = this.windowsOf(entry.appId);
    return open.includes(entry) ? entry : open[0];
  }

  #send(entry: WindowEntry, commandId: string): void {
    const target = this.#orFirstOpen(entry);
    if (!target) return;
    if (target.model?.showsWindow?.includes(commandId)) bringToFront(target.win);
    sendEvent(target.win.page, 'host:command', { appId: target.appId, commandId });
  }

  #onTrayClick(creator: WindowEntry): void {
    const click = this.#orFirstOpen(creator)?.model?.tray?.click ?? 'toggleWindow';
    const win = this.windowsOf(creator.appId)[0]?.win;
    if (click !== 'toggleWindow') {
      this.#send(creator, click);
    } else if (win?.isVisible && win.isFocused) {
      win.hide();
    } else if (win) {
      bringToFront(win);
    }
  }

  #refreshMenu(entry: WindowEntry): void {
    if (this.#ownsMenuBar(entry.win)) inBackground('desktop', this.#installMenu(entry));
  }

  /** Off macOS every window shows its own menu bar, also while it isn't focused. */
  #ownsMenuBar(win: ShellWindow): boolean {
    return !win.isDestroyed && (!this.#isMac || win.isFocused);
  }

  async #installMenu(entry: WindowEntry): Promise<void> {
    // The rest of the menu is still useful without the session list.
    const sessions = await this.#options.listSessions(entry.appId).catch(() => []);
    const { appId, win, sessionId, mode, model } = entry;
    // The window may have closed or lost the focus meanwhile.
    if (!this.#ownsMenuBar(win)) return;
    const source = { appId, sessionId, mode, model, sessions };
    const menu = this.#options.windowMenu({ ...source, send: id => this.#send(entry, id) });
    if (this.#isMac) this.#shell.menus?.setApplicationMenu(menu);
    else this.#shell.menus?.setWindowMenu(win, menu);
  }

  /** An app counts once, with the largest badge among its windows. */
  #updateBadge(): void {
    if (!this.#isMac) return;
    let total = 0;
    for (const appId of this.#trays.keys()) {
      total += Math.max(0, ...this.windowsOf(appId).map(({ model }) => dockBadgeCount(model?.dockBadge)));
    }
    const badge = formatDockBadge(total);
    if (badge !== this.#badge) this.#shell.dock?.setBadge(badge);
    this.#badge = badge;
  }

  async #setLaunchAtLogin(appId: string, launchAtLogin: boolean): Promise<void> {
    this.#options.store.setLaunchAtLogin(appId, launchAtLogin);
    await this.#updateLoginItem();
  }

  /** The host starts at login as long as any app wants to. */
  async #updateLoginItem(): Promise<void> {
    const { loginItem } = this.#shell;
    if (!loginItem) return;
    const update = async () => {
      const isNeeded = this.#options.store.launchAtLoginApps().length > 0;
      const { opensAtLogin } = await loginItem.read();
      if (opensAtLogin !== isNeeded) await loginItem.set(isNeeded ? { args: [LOGIN_ARGUMENT] } : undefined);
    };
    await warnOnFailure('[desktop] login item:', () => this.#loginItemUpdates.run(update));
  }
}

function formatDockBadge(total: number): string {
  if (total < 1) return '';
  return total > DOCK_BADGE_MAX ? `${DOCK_BADGE_MAX}+` : String(total);
}
