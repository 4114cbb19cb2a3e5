import { promisify } from 'node:util';
import type { Display } from 'x11';
import { parseAccelerator } from '#platform/runtime/accelerator.ts';
import type { GlobalShortcuts } from '../desktop-shell.ts';
import { keysymOf } from '../key-names.ts';
import { runCallback } from '../run-callback.ts';

const MASK = { shift: 1, capsLock: 2, ctrl: 4, alt: 8, numLock: 16, meta: 64 };
const MODIFIERS = MASK.shift | MASK.ctrl | MASK.alt | MASK.meta;
/** A grab matches an exact modifier state, so each shortcut is grabbed under every state of the lock keys. */
const LOCK_STATES = [0, MASK.capsLock, MASK.numLock, MASK.capsLock | MASK.numLock];
const GRAB_MODE_ASYNC = 1;

interface Keys {
  readonly keycode: number;
  readonly modifiers: number;
}

/** Global shortcuts as key grabs on the root window. Connects on first use. */
export class X11GlobalShortcuts implements GlobalShortcuts {
  readonly #grabs = new Map<string, Keys & { readonly pressed: () => void; readonly release: () => void }>();
  #display: Promise<Display> | undefined;

  async register(accelerator: string, pressed: () => void): Promise<boolean> {
    this.#display ??= this.#connect();
    const display = await this.#display;
    const keys = await findKeys(display, accelerator);
    // The server lets a client grab the same keys twice.
    if (this.#grabOf(keys)) return false;

    const { client, screen } = display;
    const root = screen[0].root;
    const states = LOCK_STATES.map(locks => keys.modifiers | locks);
    const release = () => {
      for (const state of states) client.UngrabKey(root, keys.keycode, state);
    };
    this.#grabs.set(accelerator, { ...keys, pressed, release });
    const grab = promisify(client.GrabKey.bind(client));
    try {
      await Promise.all(states.map(state => grab(root, false, state, keys.keycode, GRAB_MODE_ASYNC, GRAB_MODE_ASYNC)));
      return true;
    } catch {
      // BadAccess: another program holds these keys.
      this.unregister(accelerator);
      return false;
    }
  }

  unregister(accelerator: string): void {
    this.#grabs.get(accelerator)?.release();
    this.#grabs.delete(accelerator);
  }

  unregisterAll(): void {
    for (const accelerator of this.#grabs.keys()) this.unregister(accelerator);
  }

  async #connect(): Promise<Display> {
    // Imported lazily, or the large library would delay the browser's launch.
    const { default: x11 } = await import('x11');
    const display = await promisify(x11.createClient)();
    // Failed requests are also reported to their callbacks, and a lost display ends the browser and with it the host.
    display.client.on('error', () => {});
    display.client.on('event', event => {
      if (event.name !== 'KeyPress') return;
      runCallback(this.#grabOf({ keycode: event.keycode, modifiers: event.buttons & MODIFIERS })?.pressed);
    });
    return display;
  }

  #grabOf({ keycode, modifiers }: Keys) {
    return this.#grabs.values().find(grab => grab.keycode === keycode && grab.modifiers === modifiers);
  }
}

/** Looks the accelerator up in the current keyboard layout. */
async function findKeys({ client, min_keycode, max_keycode }: Display, accelerator: string): Promise<Keys> {
  const parsed = parseAccelerator(accelerator, 'linux');
  const keysym = parsed && keysymOf(parsed.key);
  if (!parsed || !keysym) throw new Error('not a known key combination');
  const layout = await promisify(client.GetKeyboardMapping.bind(client))(min_keycode, max_keycode - min_keycode + 1);
  // Each key lists its plain and its shifted symbol, for the first layout and then for the second.
  for (const column of [0, 1, 2, 3]) {
    const index = layout.findIndex(symbols => symbols[column] === keysym.code);
    if (index < 0) continue;
    const held = { ...parsed, shift: parsed.shift || column % 2 === 1 };
    const names = (['shift', 'ctrl', 'alt', 'meta'] as const).filter(name => held[name]);
    return { keycode: min_keycode + index, modifiers: names.reduce((mask, name) => mask | MASK[name], 0) };
  }
  throw new Error('the keyboard has no such key');
}
