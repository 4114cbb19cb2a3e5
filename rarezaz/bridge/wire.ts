import type { MenuClosed } from './menus/menu-protocol.ts';

/** From a page to the host. */
export type PageMessage =
  | { readonly call: number; readonly channel: string; readonly request?: unknown }
  /** Asks for the local paths of the pending files with this id. */
  | { readonly files: number; readonly count: number }
  /** The page called `window.open` with this URL. */
  | { readonly open: string };

/** From the host to a page. */
export type HostMessage =
  | { readonly call: number; readonly reply?: unknown }
  | { readonly call: number; readonly error: { readonly message: string; readonly ipc?: unknown } }
  | { readonly event: string; readonly payload?: unknown }
  | { readonly files: number; readonly paths: readonly string[] };

/** From the guard in each frame's isolated world to the host. */
export type GuardMessage =
  | { readonly kind: 'focus' | 'blur' | 'frame' | 'user-action' | 'painted' }
  | MenuClosed
  | { readonly kind: 'dark'; readonly isDark: boolean }
  | { readonly kind: 'link'; readonly url: string }
  | { readonly kind: 'title'; readonly title: string }
  | {
      readonly kind: 'key' | 'accelerator';
      readonly key: string;
      readonly control: boolean;
      readonly meta: boolean;
      readonly shift: boolean;
      readonly alt: boolean;
    };

export interface Wire {
  /** Snapshots the message and yields its chunks lazily, so that the receiver works in parallel. */
  cut(message: PageMessage | HostMessage): Iterator<string, undefined>;
  /** Adds a chunk. Returns the message after its last chunk, `undefined` before. */
  join(chunk: string): unknown;
}

/**
 * Serializes messages of plain data and byte arrays into string chunks, which travel much faster than one large string.
 * Both ends of the bridge use it. It is injected as source text, so it must not reference anything outside itself.
 *
 * A chunk's first character gives its kind: "#" part of a byte array, "," its last part, "+" part of the JSON text,
 * which follows the arrays, and "." its last part.
 */
export function openWire(bytesMark: string): Wire {
  const TEXT_LENGTH = 128 * 1024;
  const BYTES_LENGTH = (TEXT_LENGTH / 4) * 3;
  const holdsBytes = (value: unknown): boolean =>
    typeof value === 'object' &&
    value !== null &&
    (value instanceof Uint8Array || (Array.isArray(value) ? value : Object.values(value)).some(holdsBytes));

  function* chunks(text: string, arrays: readonly Uint8Array[]): Generator<string, undefined> {
    for (const array of arrays) {
      let start = 0;
      for (; start + BYTES_LENGTH < array.length; start += BYTES_LENGTH) {
        yield `#${array.subarray(start, start + BYTES_LENGTH).toBase64()}`;
      }
      yield `,${array.subarray(start).toBase64()}`;
    }
    let start = 0;
    while (start + TEXT_LENGTH < text.length) {
      // Don't split a surrogate pair across chunks.
      const isLowSurrogate = (text.charCodeAt(start + TEXT_LENGTH) & 0xfc00) === 0xdc00;
      const end = start + TEXT_LENGTH - (isLowSurrogate ? 1 : 0);
      yield `+${text.slice(start, end)}`;
      start = end;
    }
    yield `.${text.slice(start)}`;
  }

  let text = '';
  let parts: Uint8Array[] = [];
  let arrays: Uint8Array[] = [];
  return {
    cut(message) {
      const found: Uint8Array[] = [];
      const replace = function (this: Record<string, unknown>, key: string, value: unknown): unknown {
        // For a Buffer, `value` is already the result of `toJSON`.
        const original = this[key];
        return original instanceof Uint8Array ? bytesMark + (found.push(new Uint8Array(original)) - 1) : value;
      };
      return chunks(JSON.stringify(message, holdsBytes(message) ? replace : undefined), found);
    },
    join(chunk) {
      const content = chunk.slice(1);
      if (chunk[0] === '#' || chunk[0] === ',') {
        parts.push(Uint8Array.fromBase64(content));
        if (chunk[0] === '#') return undefined;
        const array = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
        let length = 0;
        for (const part of parts) {
          array.set(part, length);
          length += part.length;
        }
        arrays.push(array);
        parts = [];
        return undefined;
      }
      text += content;
      if (chunk[0] === '+') return undefined;
      const found = arrays;
      const restore = (_key: string, value: unknown): unknown =>
        typeof value === 'string' && value.startsWith(bytesMark) ? found[Number(value.slice(bytesMark.length))] : value;
      const message: unknown = JSON.parse(text, found.length > 0 ? restore : undefined);
      text = '';
      arrays = [];
      return message;
    },
  };
}
