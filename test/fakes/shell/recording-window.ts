import { Emitter } from '#base/emitter.ts';
import type {
  Bounds,
  KeyCombination,
  KeyInput,
  ShellPage,
  ShellWindow,
  WindowEvents,
  WindowOptions,
} from '#rarezaz/shell/desktop-shell.ts';
import { UserActionTracker } from '#rarezaz/shell/user-action-tracker.ts';

let lastId = 0;

export class RecordingPage extends UserActionTracker implements ShellPage {
  readonly id = ++lastId;
  /** Tests simulate a reload by setting another one. */
  documentId = `${this.id}`;
  /** Tests simulate a drop by adding its path. */
  readonly givenPaths = new Set<string>();
  isDestroyed = false;
  /** The events the host sent to this page, oldest first. */
  readonly received: { readonly event: string; readonly payload: unknown }[] = [];
  /** Simulates the page's side of `executeScript`. */
  runScript: (text: string) => unknown = () => undefined;

  send(event: string, payload?: unknown): void {
    if (!this.isDestroyed) this.received.push({ event, payload: structuredClone(payload) });
  }

  async hasCaughtUp(): Promise<void> {}

  async executeScript(text: string): Promise<unknown> {
    return this.runScript(text);
  }
}

export class RecordingWindow extends Emitter<WindowEvents> implements ShellWindow {
  readonly id = ++lastId;
  readonly page = new RecordingPage();
  readonly options: WindowOptions;
  isDestroyed = false;
  isClosing = false;
  isVisible = false;
  isFocused = false;
  isMinimized = false;
  isFullScreen = false;
  title: string;
  bounds: Bounds;
  progress: number | undefined;
  readonly #owner: { focus(): void; closed(): void };
  #captured: readonly KeyCombination[] = [];
  #pressed: (input: KeyInput) => void = () => {};

  constructor(options: WindowOptions, owner: { focus(): void; closed(): void }) {
    super();
    this.options = options;
    this.#owner = owner;
    this.title = options.title;
    this.bounds = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };
  }

  show(): void {
    this.isVisible = true;
  }

  hide(): void {
    this.isVisible = false;
    this.isFocused = false;
  }

  focus(): void {
    if (this.isFocused || this.isDestroyed) return;
    this.#owner.focus();
    this.emit('focus');
  }

  restore(): void {
    this.isMinimized = false;
  }

  /** Asynchronous like the real one: the window still exists when this returns. */
  close(): void {
    if (this.isDestroyed) return;
    this.emit('closing');
    queueMicrotask(() => {
      if (this.isDestroyed) return;
      this.isDestroyed = true;
      this.page.isDestroyed = true;
      this.isFocused = false;
      this.isVisible = false;
      this.emit('closed');
      this.#owner.closed();
    });
  }

  setProgress(fraction: number | undefined): void {
    this.progress = fraction;
  }

  captureKeys(combinations: readonly KeyCombination[], pressed: (input: KeyInput) => void): void {
    this.#captured = combinations;
    this.#pressed = pressed;
  }

  /** Simulates the user moving or resizing the window. */
  moveTo(bounds: Bounds): void {
    const resized = bounds.width !== this.bounds.width || bounds.height !== this.bounds.height;
    this.bounds = bounds;
    this.emit(resized ? 'resize' : 'move');
  }

  /** Simulates a key press. Returns whether it reached the page. */
  press(input: Partial<KeyCombination> & { readonly key: string }): boolean {
    const full: KeyInput = { type: 'keyDown', control: false, meta: false, shift: false, alt: false, ...input };
    const isCaptured = this.#captured.some(
      each =>
        each.key === full.key.toLowerCase() &&
        each.control === full.control &&
        each.meta === full.meta &&
        each.shift === full.shift &&
        each.alt === full.alt,
    );
    if (isCaptured) this.#pressed(full);
    return !isCaptured;
  }
}
