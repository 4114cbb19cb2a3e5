import { Emitter } from '#base/emitter.ts';
import { TaskQueue } from '#base/keyed-queue.ts';
import type { BridgeSettings } from '#rarezaz/bridge/page-bridge.ts';
import type { GuardMessage } from '#rarezaz/bridge/wire.ts';
import type {
  Bounds,
  KeyCombination,
  KeyInput,
  ShellPage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from '../desktop-shell.ts';
import type { Place } from './launch.ts';
import { PageCalls } from './page-calls.ts';
import type { ExecutionContext, FrameBounds } from './protocol.ts';
import type { Session } from './session.ts';
import type { X11Frame } from './x11-frames.ts';

let lastId = 0;

/** What a window needs of the browser that shows it. */
export interface WindowHost {
  readonly settings: BridgeSettings;
  readonly guardWorld: string;
  readonly guardReceiver: string;
  /** The desktop's own hold on the window that has just opened, where it has one. */
  claimFrame(): Promise<X11Frame | undefined>;
  /** Commands to the browser itself. */
  send<Result = unknown>(method: string, params: object): Promise<Result>;
}

export class BrowserPage implements ShellPage {
  readonly id = ++lastId;
  readonly #window: BrowserWindow;

  constructor(window: BrowserWindow) {
    this.#window = window;
  }

  get isDestroyed(): boolean {
    return this.#window.isDestroyed;
  }

  send(event: string, payload?: unknown): void {
    this.#window.post({ event, payload });
  }

  async executeScript(text: string): Promise<unknown> {
    const session = await this.#window.session;
    await this.#window.hasLoaded;
    return session.evaluate(text, { userGesture: true });
  }
}

export class BrowserWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly id = ++lastId;
  readonly page = new BrowserPage(this);
  readonly options: WindowOptions;
  /** Resolves once the browser has opened the window; never when it was closed before. */
  readonly session: Promise<Session>;
  /** Resolves when the page has loaded for the first time. */
  readonly hasLoaded = new Promise<void>(resolve => this.on('loaded', resolve));
  isDestroyed = false;
  isVisible = true;
  isFocused = false;
  /** Whether the bounds are those on the screen. */
  isPlaced = false;
  title: string;
  /** The address that the page was last allowed to load. */
  address = '';
  calls: PageCalls | undefined;

  readonly #commands = new TaskQueue();
  readonly #host: WindowHost;
  #attach: (session: Session) => void = () => {};
  #attached: Session | undefined;
  #windowId: number | undefined;
  #bounds: FrameBounds;
  #frame: X11Frame | undefined;
  #hasFocusInName = false;
  #captured: readonly KeyCombination[] = [];
  #pressed: (input: KeyInput) => void = () => {};

  constructor(options: WindowOptions, host: WindowHost) {
    super();
    this.options = options;
    this.#host = host;
    this.title = options.title;
    const { x: left = 0, y: top = 0, width, height } = options;
    this.#bounds = { left, top, width, height, windowState: 'normal' };
    this.session = new Promise(resolve => {
      this.#attach = resolve;
    });
  }

  get bounds(): Bounds {
    const { left: x, top: y, width, height } = this.#bounds;
    return { x, y, width, height };
  }

  /** By this number other programs can put a dialog above the window, where windows have one. */
  get frameId(): number | undefined {
    return this.#frame?.id;
  }

  get isMinimized(): boolean {
    return this.#bounds.windowState === 'minimized';
  }

  get isFullScreen(): boolean {
    return this.#bounds.windowState === 'fullscreen';
  }

  /** The browser has opened the window and its page is about to load. */
  attach(session: Session): void {
    this.#attached = session;
    this.calls = new PageCalls(session, this.#host.settings);
    const { backgroundColor } = this.options;
    if (backgroundColor) {
      const [r, g, b, a = 255] = Buffer.from(backgroundColor.slice(1), 'hex');
      void session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: a / 255 } });
    }
    this.#attach(session);
  }

  /** Puts the window where it was asked for, which the browser does only for some. From then on changes are reported. */
  async place(asked: Place): Promise<void> {
    this.#frame = await this.#host.claimFrame();
    // The desktop goes on moving the window while the bounds are read.
    if (this.#frame) this.#frame.onChange = () => void this.#readBounds();
    this.#frame?.limit(this.options);
    await this.#readBounds();
    if (Object.entries(asked).some(([name, value]) => this.#bounds[name as keyof FrameBounds] !== value)) {
      await this.#setBounds(asked);
      await this.#readBounds();
    }
    this.isPlaced = true;
  }

  show(): void {
    if (this.isVisible) return;
    this.isVisible = true;
    const frame = this.#frame;
    if (frame) void this.#inTurn(() => frame.show());
    else this.#setState('normal');
  }

  /** Minimized is as far away as the browser itself can put a window. */
  hide(): void {
    if (!this.isVisible) return;
    this.isVisible = false;
    const frame = this.#frame;
    if (frame) void this.#inTurn(() => frame.hide());
    else this.#setState('minimized');
  }

  focus(): void {
    void this.#inTurn(async () => (await this.session).tell('Page.bringToFront'));
  }

  restore(): void {
    if (this.isMinimized) this.#setState('normal');
  }

  close(): void {
    void this.session.then(({ targetId }) => this.#host.send('Target.closeTarget', { targetId }).catch(() => {}));
  }

  /** Nothing in the browser can show it. */
  setProgress(): void {}

  /** Runs something that the browser allows only to a page with focus. */
  async withFocus<Result>(act: (session: Session) => Promise<Result>): Promise<Result> {
    const session = await this.session;
    await this.hasLoaded;
    if (this.isFocused) return act(session);
    this.#hasFocusInName = true;
    try {
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      return await act(session);
    } finally {
      await session.tell('Emulation.setFocusEmulationEnabled', { enabled: false });
      this.#hasFocusInName = false;
    }
  }

  captureKeys(combinations: readonly KeyCombination[], pressed: (input: KeyInput) => void): void {
    this.#captured = combinations;
    this.#pressed = pressed;
    void this.session.then(session => {
      for (const context of session.contexts.values()) this.tellGuard(session, context.id);
    });
  }

  /** Tells the guard of one frame which keys to capture. */
  tellGuard(session: Session, contextId: number): void {
    if (session.contexts.get(contextId)?.name !== this.#host.guardWorld) return;
    const keys = this.#captured.map(({ key, control, meta, shift, alt }) => [key, control, meta, shift, alt].join());
    const expression = `${this.#host.guardReceiver}(${JSON.stringify(keys)})`;
    void session.tell('Runtime.evaluate', { expression, contextId, silent: true });
  }

  /** Sends an event to the document that the window shows now, if it is one of the host's. */
  post(message: { readonly event: string; readonly payload?: unknown }): void {
    const context = this.#attached && this.mainContext(this.#attached);
    if (context !== undefined && !this.isDestroyed) this.calls?.sendEvent(context, message);
  }

  /** The world of script in which the host's own page runs, and with it the bridge. */
  mainContext(session: Session): ExecutionContext | undefined {
    return session.contexts
      .values()
      .find(
        ({ origin, auxData }) =>
          auxData.isDefault && auxData.frameId === session.targetId && origin === this.#host.settings.origin,
      );
  }

  hear(message: GuardMessage): void {
    if (message.kind === 'focus' || message.kind === 'blur') {
      if (this.#hasFocusInName) return;
      const isFocused = message.kind === 'focus';
      if (isFocused === this.isFocused) return;
      this.isFocused = isFocused;
      if (isFocused) this.emit('focus');
    } else if (message.kind === 'frame') {
      void this.#readBounds();
    } else if (message.kind === 'title') {
      this.title = message.title;
    } else if (message.kind === 'link') {
      this.leaveFor(message.url);
    } else if (message.kind === 'key') {
      const { key, control, meta, shift, alt } = message;
      this.#pressed({ type: 'keyDown', key, control, meta, shift, alt });
    }
  }

  /** The page wanted to open an address that the window doesn't show. Outside the window, the host's own are nothing. */
  leaveFor(url: string): void {
    if (!url.startsWith(`${this.#host.settings.origin}/`)) this.options.onLink?.(url);
  }

  /** Reads place, size and state anew, and reports what has changed. */
  async #readBounds(): Promise<void> {
    try {
      const { targetId } = await this.session;
      const { windowId, bounds } = await this.#host.send<{ windowId: number; bounds: FrameBounds }>(
        'Browser.getWindowForTarget',
        { targetId },
      );
      const before = this.#bounds;
      this.#windowId = windowId;
      this.#bounds = bounds;
      if (!this.isPlaced) return;
      if (bounds.width !== before.width || bounds.height !== before.height) this.emit('resize');
      else if (bounds.left !== before.left || bounds.top !== before.top) this.emit('move');
    } catch {
      // Closed in the meantime.
    }
  }

  #setBounds(bounds: Partial<FrameBounds>): Promise<void> {
    return this.#inTurn(async () => {
      await this.session;
      await this.#host.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
    });
  }

  /**
   * The browser and the desktop hear of commands in ways of their own: what is not on the screen yet takes no focus. So each
   * waits for the one before.
   */
  #inTurn(command: () => Promise<void>): Promise<void> {
    // The window may go away at any moment.
    return this.#commands.run(command).catch(() => {});
  }

  #setState(windowState: FrameBounds['windowState']): void {
    this.#bounds = { ...this.#bounds, windowState };
    void this.#setBounds({ windowState });
  }

  /** The window is gone, whoever closed it. */
  end(): void {
    if (this.isDestroyed) return;
    this.emit('closing');
    this.isDestroyed = true;
    this.isVisible = false;
    this.isFocused = false;
    this.emit('closed');
  }
}
