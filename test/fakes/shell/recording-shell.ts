/*
 * Runs the host's code in a test without a desktop. Calls from the host are written to public
 * fields that tests read, while tests play the user and the system by setting answers, emitting
 * events and using `call` and `request`. Windows stay in `opened` for good, and the lists of live
 * and focused windows are derived from their flags. Child processes and `netFetch` are real; the
 * rest stays in memory.
 */
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '#base/emitter.ts';
import { type ChildProcess, type ChildProcessOptions, startChildProcess } from '#rarezaz/shell/child-process.ts';
import type {
  CallHandler,
  DesktopNotification,
  DesktopShell,
  Menu,
  MenuItem,
  MessageBoxOptions,
  OpenDialogOptions,
  PathName,
  ResponseHeaderHook,
  SaveDialogOptions,
  SchemeAnswer,
  SchemeHandler,
  ShellEvents,
  ShellPage,
  ShellWindow,
  ShortcutFile,
  UpdateClient,
  UpdateEvents,
  UpdateSettings,
  WindowOptions,
} from '#rarezaz/shell/desktop-shell.ts';
import { RecordingWindow } from './recording-window.ts';

/**
 * The members that may be undefined, taken from the interface so that a new optional feature is
 * included by itself. `focusedWindow` is left out because there undefined means that no window has
 * the focus, not that the feature is missing.
 */
type OptionalFeature = Exclude<
  keyof { [Name in keyof DesktopShell as undefined extends DesktopShell[Name] ? Name : never]: true },
  'focusedWindow'
>;

export interface RecordingOptions {
  readonly argv?: readonly string[];
  readonly platform?: NodeJS.Platform;
  readonly paths?: Partial<Record<PathName, string>>;
  readonly languages?: readonly string[];
  readonly isPackaged?: boolean;
  readonly execPath?: string;
  /** False simulates another running host. */
  readonly isFirstInstance?: boolean;
  /** Optional features to leave out. */
  readonly without?: readonly OptionalFeature[];
}

// Captured before a host under test replaces the global.
const runtimeFetch = fetch;

/**
 * A fake shell for host tests. It records everything the host does, and lets tests simulate the user and the system.
 */
export class RecordingShell extends Emitter<ShellEvents> implements DesktopShell {
  readonly argv: readonly string[];
  readonly execPath: string;
  readonly startCommand: readonly string[];
  readonly iconPath = '/host/icon.png';
  readonly platform: NodeJS.Platform;
  readonly isPackaged: boolean;
  readonly appName = 'Kivo Rarezaz';
  readonly appVersion = '1.0.0';
  readonly systemVersion = '12.3.4';
  readonly locale = 'en-US';
  readonly preferredSystemLanguages: readonly string[];
  readonly pageOrigin = 'https://host.invalid';
  isReady = false;
  isDarkMode = false;
  accentColor: string | null = null;

  /** Every window ever opened, closed ones included. */
  readonly opened: RecordingWindow[] = [];
  readonly protocols: string[] = [];
  /**
   * A scheme maps to undefined between its registration and its handler.
   */
  readonly schemes = new Map<string, SchemeHandler | undefined>();
  readonly children: ChildProcess[] = [];
  /**
   * Undefined until the host quits or exits. The first code stays.
   */
  exitCode: number | undefined;

  /** The user's answers to dialogs. Each dialog's options are recorded in `dialogs`. */
  readonly answers: { open: readonly string[]; save: string | undefined; messageBox: number } = {
    open: [],
    save: undefined,
    messageBox: 0,
  };
  readonly dialogs: (OpenDialogOptions | SaveDialogOptions | MessageBoxOptions)[] = [];
  clipboardText = '';
  readonly openedExternally: string[] = [];
  readonly openedPaths: string[] = [];
  readonly revealedPaths: string[] = [];

  readonly applicationMenus: Menu[] = [];
  readonly windowMenus = new Map<ShellWindow, Menu>();
  /**
   * Calling `close` simulates the menu being dismissed.
   */
  readonly popups: { readonly menu: Menu; readonly window: ShellWindow | undefined; readonly close: () => void }[] = [];
  readonly trayIcons: RecordingTrayIcon[] = [];
  readonly badges: string[] = [];
  readonly shortcuts = new Map<string, () => void>();
  /** Accelerators that another program has registered. */
  readonly takenShortcuts = new Set<string>();
  readonly notified: DesktopNotification[] = [];
  readonly secrets = new Map<string, string>();
  /**
   * Undefined means that the host doesn't open at login. An empty list means that it does, without
   * arguments.
   */
  loginArgs: readonly string[] | undefined;
  readonly shortcutFiles = new Map<string, ShortcutFile>();

  readonly menus: DesktopShell['menus'];
  readonly tray: DesktopShell['tray'];
  readonly dock: DesktopShell['dock'];
  readonly globalShortcuts: DesktopShell['globalShortcuts'];
  readonly notifications: DesktopShell['notifications'];
  readonly credentials: DesktopShell['credentials'];
  readonly loginItem: DesktopShell['loginItem'];
  readonly writeShortcut: DesktopShell['writeShortcut'];
  readonly moveToApplicationsFolder: DesktopShell['moveToApplicationsFolder'];
  readonly updates: RecordingUpdateClient | undefined;

  readonly #options: RecordingOptions;
  readonly #handlers = new Map<string, CallHandler>();
  readonly #quitHandlers: (() => void | Promise<void>)[] = [];
  /**
   * Passes headers through unchanged until the host sets its own hook.
   */
  #responseHeaders: ResponseHeaderHook = (_url, headers) => headers;

  /**
   * The defaults don't follow the machine that runs the tests, except for the path of the
   * executable: the platform is Linux and the language English unless a test says otherwise.
   */
  constructor(options: RecordingOptions = {}) {
    super();
    this.#options = options;
    this.argv = options.argv ?? [];
    this.platform = options.platform ?? 'linux';
    this.execPath = options.execPath ?? process.execPath;
    this.startCommand = [this.execPath];
    this.isPackaged = options.isPackaged ?? false;
    this.preferredSystemLanguages = options.languages ?? ['en-US'];

    // Gives undefined for a feature named in `without`, so that tests can check how the host copes
    // on a system that lacks it.
    const has = <Feature>(name: OptionalFeature, feature: Feature): Feature | undefined =>
      options.without?.includes(name) ? undefined : feature;
    this.menus = has('menus', {
      setStandardLabels: () => {},
      setApplicationMenu: menu => void this.applicationMenus.push(menu),
      setWindowMenu: (window, menu) => void this.windowMenus.set(window, menu),
      popup: (menu, { window, onClose }) => void this.popups.push({ menu, window, close: () => onClose?.() }),
    });
    this.tray = has('tray', {
      create: image => {
        const icon = new RecordingTrayIcon(image);
        this.trayIcons.push(icon);
        return icon;
      },
    });
    this.dock = has('dock', { setBadge: text => void this.badges.push(text), setIcon: () => {} });
    this.globalShortcuts = has('globalShortcuts', {
      register: async (accelerator, pressed) => {
        // Refuses an accelerator that the host or another program holds, and leaves the earlier
        // callback in place.
        if (this.shortcuts.has(accelerator) || this.takenShortcuts.has(accelerator)) return false;
        this.shortcuts.set(accelerator, pressed);
        return true;
      },
      unregister: accelerator => void this.shortcuts.delete(accelerator),
      unregisterAll: () => this.shortcuts.clear(),
    });
    this.notifications = has('notifications', {
      show: async notification => {
        this.notified.push(notification);
        return true;
      },
    });
    this.credentials = has('credentials', {
      get: async name => this.secrets.get(name),
      set: async (name, text) => void this.secrets.set(name, text),
      delete: async name => void this.secrets.delete(name),
    });
    this.loginItem = has('loginItem', {
      read: async () => ({ opensAtLogin: this.loginArgs !== undefined, wasOpenedAtLogin: false }),
      // Setting undefined clears the arguments and so turns opening at login off.
      set: async item => {
        this.loginArgs = item?.args;
      },
    });
    this.writeShortcut = has('writeShortcut', async (path: string, shortcut: ShortcutFile) => {
      this.shortcutFiles.set(path, shortcut);
      return true;
    });
    this.moveToApplicationsFolder = has('moveToApplicationsFolder', async () => true);
    this.updates = has('updates', new RecordingUpdateClient());
  }

  getPath(name: PathName): string {
    // Except for the home folder, which is the real one, defaults lie under one temporary folder
    // that all shells share. The folders aren't created here.
    return this.#options.paths?.[name] ?? (name === 'home' ? homedir() : join(tmpdir(), 'recording-shell', name));
  }

  async whenReady(): Promise<void> {
    // Puts readiness off to a later microtask, so code that runs right after the call still finds
    // the shell not ready and can register schemes.
    await undefined;
    this.isReady = true;
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    return this.#options.isFirstInstance ?? true;
  }

  async registerProtocolClient(scheme: string): Promise<boolean> {
    this.protocols.push(scheme);
    return true;
  }

  /**
   * The order matters: listeners of `quitting` hand in their pending work, the windows close, that
   * work is awaited, and only then do the quit handlers run, one after another. If any of the work
   * rejects, no quit handler runs and the exit code stays unset.
   */
  async quit(): Promise<void> {
    const earlierWork: Promise<unknown>[] = [];
    this.emit('quitting', work => earlierWork.push(work));
    for (const window of this.allWindows) window.close();
    await Promise.all(earlierWork);
    for (const handler of this.#quitHandlers) await handler();
    // Keeps the code of an earlier `exit`, so 3 isn't overwritten with 0.
    this.exitCode ??= 0;
  }

  onQuit(handler: () => void | Promise<void>): void {
    this.#quitHandlers.push(handler);
  }

  /** Records the first exit code and throws, since the real one never returns. */
  exit(code: number): never {
    this.exitCode ??= code;
    throw new Error(`The host has ended itself with exit code ${code}`);
  }

  startChildProcess(options: ChildProcessOptions): ChildProcess {
    // Starts a real process and keeps it, so that tests can reach it afterwards.
    const child = startChildProcess(options);
    this.children.push(child);
    return child;
  }

  createWindow(options: WindowOptions): RecordingWindow {
    const window = new RecordingWindow(options, {
      focus: () => {
        // Sets the flag on every open window, so that at most one has the focus.
        for (const other of this.allWindows) other.isFocused = other === window;
      },
      closed: () => {
        // The window must already count as destroyed when it reports this, or it would still be in
        // the list and the event would never come.
        if (this.allWindows.length === 0) this.emit('all-windows-closed');
      },
    });
    // Listed before it gets the focus, since the focus callback goes through the listed windows
    // and would miss this one.
    this.opened.push(window);
    window.show();
    window.focus();
    return window;
  }

  get allWindows(): readonly RecordingWindow[] {
    // Builds a new array each time, so a loop over it may close windows as it goes.
    return this.opened.filter(window => !window.isDestroyed);
  }

  get focusedWindow(): RecordingWindow | undefined {
    return this.allWindows.find(window => window.isFocused);
  }

  windowOfPage(page: ShellPage): RecordingWindow | undefined {
    // Compares by identity and skips closed windows, whose pages therefore have no window.
    return this.allWindows.find(window => window.page === page);
  }

  handle(channel: string, handler: CallHandler): void {
    // A second handler would silently replace the first, so it is an error here. Scheme handlers,
    // in contrast, can be replaced.
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" has a handler already`);
    this.#handlers.set(channel, handler);
  }

  /** Simulates a page calling the host. Request and reply are cloned, as they are between processes. */
  async call(window: ShellWindow, channel: string, request?: unknown): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler for the channel "${channel}"`);
    // Cloning throws on values that can't pass between processes, such as functions, and keeps the
    // page and the host from sharing an object. An error from the handler rejects the call.
    return structuredClone(await handler(window.page, structuredClone(request)));
  }

  get channels(): readonly string[] {
    return [...this.#handlers.keys()];
  }

  registerScheme(scheme: string): void {
    // Catches a host that registers its schemes too late.
    if (this.isReady) throw new Error('Schemes are registered before the shell is ready');
    this.schemes.set(scheme, undefined);
  }

  handleScheme(scheme: string, handler: SchemeHandler): void {
    this.schemes.set(scheme, handler);
  }

  /** Simulates a page loading a custom-scheme URL. */
  async request({ page }: ShellWindow, url: string): Promise<SchemeAnswer> {
    // The protocol of a URL ends in a colon, which `slice` cuts off: `app:` becomes `app`. A
    // scheme that is registered but not yet handled fails like an unknown one.
    const handler = this.schemes.get(new URL(url).protocol.slice(0, -1));
    if (!handler) throw new Error(`No handler for ${url}`);
    return handler({ url, page });
  }

  setResponseHeaders(hook: ResponseHeaderHook): void {
    this.#responseHeaders = hook;
  }

  /** The headers with which a response would reach the page. */
  responseHeaders(url: string, headers: Readonly<Record<string, string>> = {}): Readonly<Record<string, string>> {
    return this.#responseHeaders(url, headers);
  }

  netFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
    // Uses the captured function, so a host that replaces the global `fetch` with one that calls
    // `netFetch` doesn't end up in a loop.
    return runtimeFetch(input, init);
  }

  async showOpenDialog(options: OpenDialogOptions): Promise<readonly string[]> {
    // The options are recorded before the answer is given. Answers aren't used up: the same one
    // serves each later dialog of this kind until the test changes it.
    this.dialogs.push(options);
    return this.answers.open;
  }

  async showSaveDialog(options: SaveDialogOptions): Promise<string | undefined> {
    this.dialogs.push(options);
    return this.answers.save;
  }

  async showMessageBox(options: MessageBoxOptions): Promise<number> {
    this.dialogs.push(options);
    return this.answers.messageBox;
  }

  readonly clipboard = {
    // Shares `clipboardText` with the test, which can fill it beforehand or read what the host has
    // copied.
    readText: async (): Promise<string> => this.clipboardText,
    writeText: async (text: string): Promise<void> => {
      this.clipboardText = text;
    },
  };

  async openExternal(url: string): Promise<void> {
    this.openedExternally.push(url);
  }

  async openPath(path: string): Promise<string> {
    this.openedPaths.push(path);
    return '';
  }

  async revealPath(path: string): Promise<void> {
    this.revealedPaths.push(path);
  }
}

/**
 * Keeps the latest tooltip and menu only. A destroyed icon stays in the shell's `trayIcons` with
 * its flag set, so tests can still inspect it; emitting `click` simulates the user.
 */
class RecordingTrayIcon extends Emitter<{ click: [] }> {
  /**
   * Takes its type from the shell's `create`, so the two can't drift apart.
   */
  readonly image: Parameters<NonNullable<DesktopShell['tray']>['create']>[0];
  tooltip = '';
  menu: Menu | undefined;
  isDestroyed = false;

  constructor(image: RecordingTrayIcon['image']) {
    super();
    this.image = image;
  }

  setTooltip(text: string): void {
    this.tooltip = text;
  }

  setMenu(menu: Menu | undefined): void {
    this.menu = menu;
  }

  destroy(): void {
    this.isDestroyed = true;
  }
}

/** Tests simulate the release feed by setting `nextCheck` and emitting events. */
export class RecordingUpdateClient extends Emitter<UpdateEvents> implements UpdateClient {
  /**
   * Only a path: no file is put there.
   */
  readonly waitingFile = join(tmpdir(), 'recording-shell/update');
  settings: UpdateSettings | undefined;
  checks = 0;
  installs = 0;
  /**
   * By default a check finishes without an event. A test can replace this to emit events or to
   * reject.
   */
  nextCheck: () => Promise<void> = async () => {};

  configure(settings: UpdateSettings): void {
    this.settings = settings;
  }

  check(): Promise<void> {
    // Counted before the check runs, so failed checks count too.
    this.checks++;
    return this.nextCheck();
  }

  quitAndInstall(): void {
    // Only counts, so the test's process lives on and the shell's quit sequence doesn't run.
    this.installs++;
  }
}

/** Finds an item by its path of labels. Standard items and menus match by role. */
export function menuItem(menu: Menu | undefined, ...labels: readonly string[]): MenuItem {
  const [label, ...rest] = labels;
  // The first match wins, so of two items with the same label only the upper one can be reached.
  const item = menu?.find(each => ('label' in each && each.label === label) || ('role' in each && each.role === label));
  if (!item) throw new Error(`No menu item "${label}"`);
  // Goes down one level per label: "File", "Open" finds File here and looks for Open among its
  // items. If File has no items, the next level gets undefined and throws for "Open".
  return rest.length === 0 ? item : menuItem('items' in item ? item.items : undefined, ...rest);
}

/** Simulates the user choosing a plain or radio item. */
export function chooseMenuItem(menu: Menu | undefined, ...labels: readonly string[]): void {
  const item = menuItem(menu, ...labels);
  // Refuses what a user couldn't choose in this way, such as a submenu or a disabled item, so that
  // a test can't pass by clicking it. An item without `enabled` counts as enabled.
  if ((item.type !== 'item' && item.type !== 'radio') || item.enabled === false) {
    throw new Error(`The menu item "${labels.at(-1)}" can't be chosen`);
  }
  item.click?.();
}

/** A menu's labels and roles, with "-" for a separator and disabled items in parentheses. */
export function menuOutline(menu: Menu | undefined, ...labels: readonly string[]): string[] {
  // Without labels, the menu itself is outlined; otherwise the submenu at that path. An item that
  // has no submenu gives an empty list.
  const parent = labels.length === 0 ? { items: menu } : menuItem(menu, ...labels);
  return (('items' in parent && parent.items) || []).map(item => {
    if (item.type === 'separator') return '-';
    // Checked before `enabled`, so a disabled item with a role appears without parentheses.
    // Separators come first because they have no label to show.
    if ('role' in item) return item.role;
    return item.enabled === false ? `(${item.label})` : item.label;
  });
}
