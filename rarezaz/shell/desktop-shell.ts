/**
 * All that the host asks of the desktop it runs on. The host's modules know only this file; what stands behind it may
 * differ from desktop to desktop. A piece that a desktop can't offer is absent (`undefined`), so that the compiler asks
 * every caller what it does without.
 */
import type { Events } from '#base/emitter.ts';
import type { ChildProcess, ChildProcessOptions } from './child-process.ts';

export interface DesktopShell extends Events<ShellEvents> {
  // The process

  /** Command line without the program itself. */
  readonly argv: readonly string[];
  readonly execPath: string;
  readonly isPackaged: boolean;
  readonly appName: string;
  readonly appVersion: string;
  readonly systemVersion: string;
  /** The one locale of the desktop's own texts and formats, such as "de-DE". */
  readonly locale: string;
  /** Language tags in the person's order of preference. */
  readonly preferredSystemLanguages: readonly string[];
  getPath(name: PathName): string;

  readonly isReady: boolean;
  /** Resolves once windows can be opened. */
  whenReady(): Promise<void>;
  /** True when this is the only host of its user-data folder; else the running one is given this start's `argv`. */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Makes this program the desktop's handler of links with that scheme. */
  registerProtocolClient(scheme: string): Promise<boolean>;
  /** Ends in order: closes the windows and runs the `onQuit` handlers. */
  quit(): Promise<void>;
  /** Handlers run one after the other, in the order in which they were registered. */
  onQuit(handler: () => void | Promise<void>): void;
  /** Ends at once, without the `onQuit` handlers. No child process survives it. */
  exit(code: number): never;
  startChildProcess(options: ChildProcessOptions): ChildProcess;

  // Windows and their pages

  /** The new window is already loading its page; nothing waits for it. */
  createWindow(options: WindowOptions): ShellWindow;
  /** In the order in which they were opened. */
  readonly allWindows: readonly ShellWindow[];
  readonly focusedWindow: ShellWindow | undefined;
  windowOfPage(page: ShellPage): ShellWindow | undefined;
  /** The areas that the desktop's screens cover now, in the coordinates of windows; none when that can't be told. */
  screens(): Promise<readonly Bounds[]>;
  /**
   * Answers the calls of pages on that channel with plain data and byte arrays. A thrown error reaches the page with its
   * message and its field `ipc`. The reply reaches the page before any event sent after the handler has returned.
   */
  handle(channel: string, handler: CallHandler): void;

  // Addresses and the network

  /** Where the host's own page, and nothing else, comes from. */
  readonly pageOrigin: string;
  /** Declares a scheme of the host's own that pages may show, fetch and stream. Must be called before the shell is ready. */
  registerScheme(scheme: string): void;
  /**
   * Answers that scheme's addresses, always with the whole content: the shell cuts asked ranges out of it, and keeps an
   * answer that is a document from acting as one of the host's pages.
   */
  handleScheme(scheme: string, handler: SchemeHandler): void;
  /** Sees address and headers of every document and of all that belongs to the host's pages; returns the headers to use. */
  setResponseHeaders(hook: ResponseHeaderHook): void;
  /** `fetch` with the system's proxy and certificates, without credentials and cache unless asked for. */
  netFetch(input: string | URL | Request, init?: RequestInit): Promise<Response>;

  // Dialogs and hand-over to the desktop

  /** Resolves with the chosen paths; with none when the person cancelled. */
  showOpenDialog(options: OpenDialogOptions): Promise<readonly string[]>;
  /** Resolves with the chosen path, or with nothing when the person cancelled. */
  showSaveDialog(options: SaveDialogOptions): Promise<string | undefined>;
  /** Resolves with the index of the chosen button. */
  showMessageBox(options: MessageBoxOptions): Promise<number>;
  readonly clipboard: { readText(): Promise<string>; writeText(text: string): Promise<void> };
  /** Resolves once the desktop has taken the address. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with its program. Resolves with the error's text, empty on success. */
  openPath(path: string): Promise<string>;
  /** Shows a file selected in its folder. */
  revealPath(path: string): Promise<void>;

  // The look of the desktop

  readonly isDarkMode: boolean;
  /** Hexadecimal text, or null where the desktop has no such colour. */
  readonly accentColor: string | null;

  // What not every desktop has

  readonly menus: Menus | undefined;
  readonly tray: Tray | undefined;
  readonly dock: Dock | undefined;
  readonly globalShortcuts: GlobalShortcuts | undefined;
  readonly notifications: Notifications | undefined;
  readonly credentials: CredentialStore | undefined;
  readonly loginItem: LoginItem | undefined;
  /** Writes a shortcut file, replacing one in its place. Resolves with false when the desktop refuses. */
  readonly writeShortcut: ((path: string, shortcut: ShortcutFile) => Promise<boolean>) | undefined;
  /** Moves the program among the other applications and starts it anew from there. Rejects when that fails. */
  readonly moveToApplicationsFolder: (() => Promise<boolean>) | undefined;
  readonly updates: UpdateClient | undefined;
}

export type PathName = 'home' | 'documents' | 'downloads' | 'userData' | 'appData';

export interface ShellEvents {
  /** Another start found this host running; the event carries its `argv`. */
  'second-start': [argv: readonly string[]];
  /** The desktop hands over a link or a file outside the command line. */
  'open-url': [url: string];
  'open-file': [path: string];
  /** The program's icon was clicked in the dock. */
  activate: [];
  /** The shell itself goes on without windows: whoever listens decides whether to quit. */
  'all-windows-closed': [];
  'page-process-ended': [end: ProcessEnd & { readonly page: ShellPage }];
  'child-process-ended': [
    end: ProcessEnd & { readonly type: string; readonly serviceName?: string; readonly name?: string },
  ];
  'accent-color-changed': [];
}

export type EndReason = 'clean-exit' | 'abnormal-exit' | 'killed' | 'crashed' | 'oom' | 'launch-failed';

export interface ProcessEnd {
  readonly reason: EndReason;
  readonly exitCode: number;
}

// Windows

export interface ShellWindow extends Events<WindowEvents> {
  readonly id: number;
  readonly page: ShellPage;
  readonly isDestroyed: boolean;
  readonly isVisible: boolean;
  readonly isFocused: boolean;
  readonly isMinimized: boolean;
  readonly isFullScreen: boolean;
  readonly title: string;
  /** The outer frame, in whole pixels. */
  readonly bounds: Bounds;
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  close(): void;
  /** Share of a running task between 0 and 1 on the window's button in the taskbar, where there is one; absent removes it. */
  setProgress(share: number | undefined): void;
  /**
   * Presses of these combinations go to `pressed` and never reach the page. A new list replaces the one before.
   */
  captureKeys(combinations: readonly KeyCombination[], pressed: (input: KeyInput) => void): void;
}

export interface WindowEvents {
  focus: [];
  move: [];
  resize: [];
  /** The window is about to close and still there. */
  closing: [];
  closed: [];
  /** The page has finished loading, also after a reload. */
  loaded: [];
}

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface WindowOptions {
  /** What the host's one page is to show: the query of its address and the route behind the "#". */
  readonly query?: Readonly<Record<string, string>>;
  readonly route?: string;

  readonly title: string;
  readonly width: number;
  readonly height: number;
  /** Width and height are those of the page; the frame comes on top. */
  readonly sizeOfPage?: boolean;
  /** Both or none: without them the desktop chooses the place. */
  readonly x?: number;
  readonly y?: number;
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly resizable?: boolean;
  readonly minimizable?: boolean;
  readonly maximizable?: boolean;
  readonly fullScreenable?: boolean;
  /** The window appears with its first paint, where a desktop can hold it back, else at once in its own colour. */
  readonly showWhenPainted?: boolean;

  /** Where a desktop can't hide its title bar or draw controls over the page, the window has the native one. */
  readonly titleBar?: 'native' | 'hidden' | 'hidden-inset';
  readonly controlsOverlay?: boolean;
  readonly controlsPosition?: { readonly x: number; readonly y: number };
  readonly vibrancy?: 'sidebar' | 'under-window';
  /** Colour before the first paint, as "#rrggbb" or "#rrggbbaa". */
  readonly backgroundColor?: string;
  readonly menuBarHidden?: boolean;

  /**
   * Asked before the page leaves for another address within the host's own pages; false keeps it where it is. Addresses
   * outside are never loaded: they go to `onLink`.
   */
  readonly mayNavigate?: (url: string) => boolean;
  /** An address outside the host's own pages that the page wanted to open, here or in a new window. It isn't loaded. */
  readonly onLink?: (url: string) => void;
}

export interface KeyCombination {
  /** The key's value in lower case, such as "k", "arrowup" or "f5". */
  readonly key: string;
  readonly control: boolean;
  readonly meta: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
}

/** A press as the keyboard produced it: with Shift held, the key of "k" is "K". */
export interface KeyInput extends KeyCombination {
  readonly type: 'keyDown';
}

export interface ShellPage {
  readonly id: number;
  readonly isDestroyed: boolean;
  /** Sends an event to this page; dropped when the page is gone. */
  send(event: string, payload?: unknown): void;
  /** Runs in the page once it has loaded, and resolves with its awaited result, as JSON can carry it. */
  executeScript(text: string): Promise<unknown>;
}

export type CallHandler = (sender: ShellPage, request: unknown) => unknown;

// Addresses and the network

export interface SchemeAnswer {
  readonly status: number;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array | string;
}
export type SchemeHandler = (request: { readonly url: string }) => SchemeAnswer | Promise<SchemeAnswer>;
export type ResponseHeaderHook = (
  url: string,
  headers: Readonly<Record<string, string>>,
) => Readonly<Record<string, string>>;

// Dialogs

export interface FileFilter {
  readonly name: string;
  /** Without a dot; "*" stands for every file. */
  readonly extensions: readonly string[];
}

interface FileDialogOptions {
  readonly title?: string;
  readonly filters?: readonly FileFilter[];
  /** The window that the dialog belongs to. */
  readonly parent?: ShellWindow;
}

export interface OpenDialogOptions extends FileDialogOptions {
  readonly select: 'file' | 'files' | 'folder';
}

export interface SaveDialogOptions extends FileDialogOptions {
  readonly defaultPath?: string;
}

export interface MessageBoxOptions {
  readonly kind: 'question' | 'warning';
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  readonly defaultButton?: number;
  /** The answer when the box is closed without a choice. */
  readonly cancelButton?: number;
}

// Menus

export interface Menus {
  setApplicationMenu(menu: Menu): void;
  /** The window's own menu bar, in place of the application menu. */
  setWindowMenu(window: ShellWindow, menu: Menu): void;
  /** A context menu at the pointer. `onClose` is called once, also after a choice. */
  popup(menu: Menu, options: { readonly window?: ShellWindow; readonly onClose?: () => void }): void;
}

export type Menu = readonly MenuItem[];

export type MenuItem =
  | { readonly type: 'separator' }
  | (MenuLabel & { readonly type: 'item'; readonly accelerator?: string; readonly click?: () => void })
  | (MenuLabel & { readonly type: 'submenu'; readonly items: Menu })
  /** A click flips the mark in place and reports the new state. */
  | (MenuLabel & { readonly type: 'checkbox'; readonly checked: boolean; readonly click: (checked: boolean) => void })
  | (MenuLabel & { readonly type: 'radio'; readonly checked: boolean; readonly click: () => void })
  /** An item with the desktop's own label, accelerator and effect. */
  | { readonly type: 'standard'; readonly role: StandardItem }
  /** A whole menu of the desktop's own; Window and Help can hold the host's items in place of the usual ones. */
  | { readonly type: 'standard-menu'; readonly role: 'edit' }
  | { readonly type: 'standard-menu'; readonly role: 'window' | 'help'; readonly items?: Menu };

interface MenuLabel {
  readonly label: string;
  readonly enabled?: boolean;
}

export type StandardItem =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'showAll'
  | 'quit'
  | 'closeWindow'
  | 'reload'
  | 'toggleDeveloperTools'
  | 'actualSize'
  | 'zoomIn'
  | 'zoomOut'
  | 'toggleFullScreen'
  | 'minimize'
  | 'zoom';

// Other pieces of the desktop

export interface Tray {
  create(image: TrayImage): TrayIcon;
}

export interface TrayImage {
  readonly width: number;
  readonly height: number;
  /** Red, green, blue and alpha of each pixel, row by row. */
  readonly pixels: Uint8Array;
  /** The desktop may tint it to match its bar. */
  readonly isTemplate?: boolean;
}

export interface TrayIcon extends Events<{ click: [] }> {
  setTooltip(text: string): void;
  setMenu(menu: Menu | undefined): void;
  destroy(): void;
}

export interface Dock {
  /** The empty text clears the badge. */
  setBadge(text: string): void;
  setIcon(path: string): void;
}

export interface GlobalShortcuts {
  /** Resolves with false when another program, or this one, holds the combination; rejects when the text is none. */
  register(accelerator: string, pressed: () => void): Promise<boolean>;
  unregister(accelerator: string): void;
  unregisterAll(): void;
}

export interface Notifications {
  show(notification: {
    readonly title: string;
    readonly body: string;
    readonly silent?: boolean;
    readonly onClick?: () => void;
  }): void;
}

/** Short texts under the protection of the person's login. */
export interface CredentialStore {
  get(name: string): Promise<string | undefined>;
  set(name: string, text: string): Promise<void>;
  delete(name: string): Promise<void>;
}

export interface LoginItem {
  read(): Promise<{ readonly opensAtLogin: boolean; readonly wasOpenedAtLogin: boolean }>;
  /** Starts the host hidden at login, with these arguments; absent removes the item. */
  set(item: { readonly args: readonly string[] } | undefined): Promise<void>;
}

export interface ShortcutFile {
  readonly target: string;
  readonly args: string;
  readonly description: string;
  readonly icon?: string;
  readonly iconIndex?: number;
}

/**
 * Finds, downloads and installs new versions of the host. A failed check is told once: by the rejected promise, never by
 * an `error` event as well.
 */
export interface UpdateClient extends Events<UpdateEvents> {
  configure(settings: UpdateSettings): void;
  check(): Promise<void>;
  quitAndInstall(options: { readonly silent: boolean; readonly relaunch: boolean }): void;
}

export interface UpdateSettings {
  readonly autoDownload: boolean;
  readonly installOnQuit: boolean;
  readonly allowDowngrade: boolean;
  readonly feedUrl?: string;
  readonly log: (level: 'info' | 'warn' | 'error', message: string) => void;
}

export interface UpdateEvents {
  available: [update: { readonly version: string }];
  progress: [
    progress: {
      readonly percent: number;
      readonly transferred: number;
      readonly total: number;
      readonly bytesPerSecond: number;
    },
  ];
  downloaded: [update: { readonly version: string }];
  'none-available': [];
  cancelled: [];
  error: [error: Error];
}
