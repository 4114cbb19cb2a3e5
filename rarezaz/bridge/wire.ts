import type { MenuClosed } from './menus/menu-protocol.ts';

/** From a page to the host. */
export type PageMessage =
  | { readonly call: number; readonly channel: string; readonly request?: unknown }
  /** Asks for the local paths of the pending files with this id. */
  | { readonly files: number; readonly count: number }
  /** The page called `window.open` with this URL. */
  | { readonly open: string }
  | { readonly notify: PageNotification };

export interface PageNotification {
  readonly title: string;
  readonly body: string;
  /** Replaces the notification with the same tag. */
  readonly tag: string;
}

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
  /**
   * Snapshots the message and yields its chunks lazily, so that the receiver works in parallel. Byte arrays aren't copied,
   * which would take long for large ones: nobody may change them afterwards.
   */
  encode(message: PageMessage | HostMessage): Iterator<string, undefined>;
  /** Adds a chunk. Returns the message after its last chunk, `undefined` before. */
  decode(chunk: string): unknown;
}

/**
 * Serializes messages of plain data and byte arrays into string chunks, which travel much faster than one large string.
 * Both ends of the bridge use it. It is injected as source text, so it must not reference anything outside itself.
 *
 * A chunk's first character gives its kind: "#" the length of a byte array, "," a part of that array, "+" a part of the
 * JSON text, which follows the arrays, and "." its last part.
 */
export function openWire(bytesPrefix: string): Wire {
  // Below 128 KiB: V8 maps fresh memory for each larger string, and the page faults dominate the transfer.
  const TEXT_CHUNK_LENGTH = 96 * 1024;
  const BYTE_CHUNK_LENGTH = (TEXT_CHUNK_LENGTH / 4) * 3;
  const containsBytes = (value: unknown): boolean =>
    typeof value === 'object' &&
    value !== null &&
    (value instanceof Uint8Array || (Array.isArray(value) ? value : Object.values(value)).some(containsBytes));

  function* chunks(text: string, arrays: readonly Uint8Array[]): Generator<string, undefined> {
    for (const array of arrays) {
      yield `#${array.length}`;
      for (let start = 0; start < array.length; start += BYTE_CHUNK_LENGTH) {
        yield `,${array.subarray(start, start + BYTE_CHUNK_LENGTH).toBase64()}`;
      }
    }
    let start = 0;
    while (start + TEXT_CHUNK_LENGTH < text.length) {
      // Don't split a surrogate pair across chunks.
      const isLowSurrogate = (text.charCodeAt(start + TEXT_CHUNK_LENGTH) & 0xfc00) === 0xdc00;
      const end = start + TEXT_CHUNK_LENGTH - (isLowSurrogate ? 1 : 0);
      yield `+${text.slice(start, end)}`;
      start = end;
    }
    yield `.${text.slice(start)}`;
  }

  let text = '';
  let arrays: Uint8Array[] = [];
  /** The rest of the array that is being received. */
  let unfilled = new Uint8Array();
  return {
    encode(message) {
      const found: Uint8Array[] = [];
      const replace = function (this: Record<string, unknown>, key: string, value: unknown): unknown {
        // For a Buffer, `value` is already the result of `toJSON`.
        const original = this[key];
        return original instanceof Uint8Array ? bytesPrefix + (found.push(original) - 1) : value;
      };
      return chunks(JSON.stringify(message, containsBytes(message) ? replace : undefined), found);
    },
    decode(chunk) {
      const content = chunk.slice(1);
      if (chunk[0] === '#') {
        unfilled = new Uint8Array(Number(content));
        arrays.push(unfilled);
        return undefined;
      }
      if (chunk[0] === ',') {
        unfilled = unfilled.subarray(unfilled.setFromBase64(content).written);
        return undefined;
      }
      text += content;
      if (chunk[0] === '+') return undefined;
      const found = arrays;
      const restore = (_key: string, value: unknown): unknown =>
        typeof value === 'string' && value.startsWith(bytesPrefix)
          ? found[Number(value.slice(bytesPrefix.length))]
          : value;
      const message: unknown = JSON.parse(text, found.length > 0 ? restore : undefined);
      text = '';
      arrays = [];
      unfilled = new Uint8Array();
      return message;
    },
  };
}
