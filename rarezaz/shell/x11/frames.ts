import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import x11, { type Display } from 'x11';
import { withTimeout } from '#base/with-timeout.ts';
import type { WindowOptions } from '../desktop-shell.ts';

/** A window at the X11 level, for operations that Chromium doesn't offer. */
export interface X11Frame {
  readonly id: number;
  /** The window was moved, resized, shown or hidden. */
  onChange: () => void;
  /** The window got the keyboard focus for the first time since it was minimized or hidden. */
  onRestored: () => void;
  hide(): Promise<void>;
  /** Resolves once the window manager has mapped the window. */
  show(): Promise<void>;
  /** Applies the size limits and allowed title-bar buttons from the window's options. */
  limit(options: WindowOptions): void;
}

/** Tells the host's windows from all others. */
export interface WindowOwner {
  readonly processId: number;
  /** The instance name in WM_CLASS. */
  readonly instance: string;
}

const { FocusChange, PropertyChange, StructureNotify, SubstructureNotify, SubstructureRedirect } = x11.eventMask;
/** Predefined atoms. */
const [ATOM, WM_NAME, WM_NORMAL_HINTS, WM_SIZE_HINTS, WM_CLASS] = [4, 39, 40, 41, 67];
/** Flags of WM_NORMAL_HINTS. */
const [USER_POSITION, PROGRAM_POSITION, MIN_SIZE, MAX_SIZE] = [1, 4, 16, 32];
/** How long to wait for the window manager. */
const TIMEOUT_MS = 2000;
const POLL_MS = 15;

export class X11Frames {
  readonly #client: Display['client'];
  readonly #root: number;
  readonly #atom: (name: string) => Promise<number>;
  readonly #frames = new Map<number, X11Frame>();
  /** Callbacks waiting for a window's MapNotify. */
  readonly #mapWaiters = new Map<number, () => void>();
  /** Our windows that have been unmapped and not focused since. */
  readonly #unmapped = new Set<number>();
  /** Set while a window is opening. */
  #onPropertyChange: ((id: number) => void) | undefined;

  private constructor({ client, screen }: Display) {
    this.#client = client;
    this.#root = screen[0].root;
    this.#atom = promisify(client.InternAtom.bind(client, false));
    // BadWindow errors are normal: windows close while requests about them are in flight.
    client.on('error', () => {});
    client.on('event', event => {
      if (event.name === 'KeyPress') return;
      const { name, wid } = event;
      if (name === 'CreateNotify') client.ChangeWindowAttributes(wid, { eventMask: PropertyChange });
      if (name === 'CreateNotify' || name === 'PropertyNotify') this.#onPropertyChange?.(wid);
      if (name === 'MapNotify') this.#mapWaiters.get(wid)?.();
      if (name === 'DestroyNotify') {
        for (const tracked of [this.#frames, this.#unmapped, this.#mapWaiters]) tracked.delete(wid);
      }
      const frame = this.#frames.get(wid);
      if (!frame) return;
      if (/^(Configure|Map|Unmap)/.test(name)) frame.onChange();
      if (name === 'UnmapNotify') this.#unmapped.add(wid);
      if (name === 'FocusIn' && this.#unmapped.delete(wid)) frame.onRestored();
    });
  }

  /** Resolves with `undefined` when there is no X server or no window manager. */
  static async connect(): Promise<X11Frames | undefined> {
    if (!process.env.DISPLAY) return undefined;
    const frames = await new Promise<X11Frames | undefined>(resolve =>
      x11.createClient((error, display) => resolve(error ? undefined : new X11Frames(display))),
    );
    if (!frames) return undefined;
    const manager = await frames.#uint32Property(frames.#root, await frames.#atom('_NET_SUPPORTING_WM_CHECK'));
    if (manager.length > 0) return frames;
    frames.close();
    return undefined;
  }

  /**
   * Catches the next window between its creation and its first appearance, keeps it off the screen, and passes its
   * titles through `retitle`. Resolves, once the window may be opened, with the function that ends all this.
   */
  async holdNext(owner: WindowOwner, retitle: (title: string) => string): Promise<() => Promise<void>> {
    const client = this.#client;
    client.ChangeWindowAttributes(this.#root, { eventMask: SubstructureNotify });
    const [name, utf8] = await Promise.all([this.#atom('_NET_WM_NAME'), this.#atom('UTF8_STRING'), this.#flush()]);
    let caught: { readonly id: number; readonly moveBack: Promise<() => Promise<void>> } | undefined;
    const check = async (id: number) => {
      if (!caught && (await this.#isNewWindowOf(owner, id))) caught ??= { id, moveBack: this.#holdBack(id) };
      if (id !== caught?.id) return;
      const current = String(await this.#property(id, name));
      const title = retitle(current);
      if (title === current) return;
      for (const property of [name, WM_NAME]) client.ChangeProperty(0, id, property, utf8, 8, Buffer.from(title));
    };
    const checks: Promise<void>[] = [];
    this.#onPropertyChange = id => void checks.push(check(id));
    return async () => {
      // DevTools protocol events can arrive before the X11 ones.
      await this.#flush();
      this.#onPropertyChange = undefined;
      client.ChangeWindowAttributes(this.#root, { eventMask: 0 });
      await Promise.all(checks);
      await (await caught?.moveBack)?.();
    };
  }

  /**
   * Moves a window into an unmapped parent, and resolves with the function that moves it back. There the window manager
   * doesn't see it, while Chromium considers it shown and paints it, which it wouldn't do for an unmapped window.
   *
   * A window that the window manager gets first is withdrawn instead: reparenting a managed window can leave it unmapped.
   */
  async #holdBack(id: number): Promise<() => Promise<void>> {
    const client = this.#client;
    const holder = client.AllocID();
    client.CreateWindow(holder, this.#root, 0, 0, 1, 1);
    const mapped = Promise.withResolvers<void>();
    let withdrawal: Promise<void> | undefined;
    const onMapped = () => {
      mapped.resolve();
      withdrawal = this.#location(id).then(now => {
        if (now?.isMapped && now.parent !== holder) this.#withdraw(id);
      });
    };
    this.#mapWaiters.set(id, onMapped);
    client.ChangeWindowAttributes(id, { eventMask: PropertyChange | StructureNotify });
    const [first, [flags = 0]] = await Promise.all([this.#location(id), this.#uint32Property(id, WM_NORMAL_HINTS)]);
    // Chromium sets this flag just before its MapWindow request.
    const isMapRequested = flags & PROGRAM_POSITION;
    if (first?.isMapped) onMapped();
    else if (first?.parent === this.#root && !isMapRequested) client.ReparentWindow(id, holder, first.x, first.y);
    return async () => {
      // Until then, a window manager that already has the MapRequest may still take the window out of the holder.
      await withTimeout(TIMEOUT_MS, mapped.promise, undefined);
      this.#mapWaiters.delete(id);
      await withdrawal;
      const last = await this.#location(id);
      if (last?.parent === holder) {
        // Makes the window manager forget the window, in case it had just started to manage it.
        this.#withdraw(id);
        client.ReparentWindow(id, this.#root, last.x, last.y);
      }
      client.MapWindow(id);
      client.DestroyWindow(holder);
    };
  }

  #withdraw(id: number): void {
    this.#client.UnmapWindow(id);
    // Without this synthetic event the window manager treats the window as minimized.
    const event = { name: 'UnmapNotify', event: this.#root, wid: id };
    this.#client.SendEvent(this.#root, false, SubstructureNotify | SubstructureRedirect, event);
  }

  /** A window's parent, position and map state, or `undefined` when it has closed. */
  async #location(id: number) {
    const client = this.#client;
    try {
      const [{ parent }, { xPos: x, yPos: y }, { mapState }] = await Promise.all([
        promisify(client.QueryTree.bind(client))(id),
        promisify(client.GetGeometry.bind(client))(id),
        promisify(client.GetWindowAttributes.bind(client))(id),
      ]);
      return { parent, x, y, isMapped: mapState !== 0 };
    } catch {
      return undefined;
    }
  }

  /** A round trip, after which the server has handled all earlier requests and their events have arrived. */
  async #flush(): Promise<void> {
    await this.#property(this.#root, WM_NAME);
  }

  /** Finds the owner's unclaimed window. `pixelRatio` converts the sizes in its options to device pixels. */
  async claim(owner: WindowOwner, pixelRatio: number): Promise<X11Frame | undefined> {
    const list = await this.#atom('_NET_CLIENT_LIST');
    // Counts attempts, not elapsed time, so that a blocked event loop doesn't use up the timeout.
    for (let attempt = 0; attempt < TIMEOUT_MS / POLL_MS; attempt++) {
      for (const id of await this.#uint32Property(this.#root, list)) {
        if (await this.#isNewWindowOf(owner, id)) return this.#frame(id, pixelRatio);
      }
      await delay(POLL_MS);
    }
    return undefined;
  }

  async #isNewWindowOf({ processId, instance }: WindowOwner, id: number): Promise<boolean> {
    if (this.#frames.has(id)) return false;
    const read = async (name: string) => this.#uint32Property(id, await this.#atom(name));
    const [[pid], [transientFor], names] = await Promise.all([
      read('_NET_WM_PID'),
      read('WM_TRANSIENT_FOR'),
      this.#property(id, WM_CLASS),
    ]);
    return pid === processId && transientFor === undefined && String(names).startsWith(`${instance}\0`);
  }

  close(): void {
    this.#client.terminate();
  }

  async #property(window: number, property: number): Promise<Buffer> {
    const read = promisify(this.#client.GetProperty.bind(this.#client, 0, window, property, 0, 0));
    // Another program's window may close while it is being inspected.
    const { data } = await read(1000).catch(() => ({ data: Buffer.alloc(0) }));
    return data;
  }

  async #uint32Property(window: number, property: number): Promise<readonly number[]> {
    const data = await this.#property(window, property);
    return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(index * 4));
  }

  #frame(id: number, pixelRatio: number): X11Frame {
    const client = this.#client;
    client.ChangeWindowAttributes(id, { eventMask: StructureNotify | FocusChange });
    // The window manager drops the maximized and fullscreen state of an unmapped window.
    let state: readonly number[] = [];
    const frame: X11Frame = {
      id,
      onChange: () => {},
      onRestored: () => {},
      hide: async () => {
        const isMinimized = await this.#atom('_NET_WM_STATE_HIDDEN');
        state = (await this.#uint32Property(id, await this.#atom('_NET_WM_STATE'))).filter(
          each => each !== isMinimized,
        );
        this.#withdraw(id);
      },
      show: async () => {
        client.ChangeProperty(0, id, await this.#atom('_NET_WM_STATE'), ATOM, 32, state);
        const mapped = new Promise<void>(resolve => this.#mapWaiters.set(id, resolve));
        client.MapWindow(id);
        await withTimeout(TIMEOUT_MS, mapped, undefined);
      },
      // Fails only when the window has closed.
      limit: options => void this.#applyLimits(id, options, pixelRatio).catch(() => {}),
    };
    this.#frames.set(id, frame);
    return frame;
  }

  async #applyLimits(id: number, options: WindowOptions, pixelRatio: number): Promise<void> {
    const { width, height, resizable = true, minimizable = true, maximizable = true } = options;
    const { minWidth = 0, minHeight = 0 } = options;
    const motif = await this.#atom('_MOTIF_WM_HINTS');

    const sizes = [...(await this.#uint32Property(id, WM_NORMAL_HINTS))];
    sizes.length = 18;
    // Without USER_POSITION, the window manager repositions the window each time it is shown.
    sizes[0] = (sizes[0] ?? 0) | USER_POSITION | MIN_SIZE | (resizable ? 0 : MAX_SIZE);
    const inPixels = (length: number): number => Math.round(length * pixelRatio);
    const minSize = [inPixels(resizable ? minWidth : width), inPixels(resizable ? minHeight : height)] as const;
    [sizes[5], sizes[6]] = minSize;
    if (!resizable) [sizes[7], sizes[8]] = minSize;
    this.#client.ChangeProperty(
      0,
      id,
      WM_NORMAL_HINTS,
      WM_SIZE_HINTS,
      32,
      Array.from(sizes, size => size ?? 0),
    );

    const [RESIZE, MOVE, MINIMIZE, MAXIMIZE, CLOSE] = [2, 4, 8, 16, 32];
    const functions =
      MOVE |
      CLOSE |
      (resizable ? RESIZE : 0) |
      (minimizable ? MINIMIZE : 0) |
      (resizable && maximizable ? MAXIMIZE : 0);
    const [flags = 0, , ...rest] = await this.#uint32Property(id, motif);
    this.#client.ChangeProperty(0, id, motif, motif, 32, [
      flags | 1,
      functions,
      rest[0] ?? 0,
      rest[1] ?? 0,
      rest[2] ?? 0,
    ]);
  }
}
