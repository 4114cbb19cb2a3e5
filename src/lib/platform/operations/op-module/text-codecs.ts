import type { CallSync, SafeGlobals } from './boundary.ts';

type Bytes = ArrayBuffer | ArrayBufferView<ArrayBuffer>;

/** Text encoding globals. Bytes cross the boundary as Base64 and are rebuilt inside the context. */
export function installTextCodecs(
  callSync: CallSync,
): Pick<SafeGlobals, 'TextEncoder' | 'TextDecoder' | 'atob' | 'btoa'> {
  const { fromBase64 } = Uint8Array;
  let streams = 0;

  function bytesOf(source: Bytes): Uint8Array<ArrayBuffer> {
    if (ArrayBuffer.isView(source)) return new Uint8Array(source.buffer, source.byteOffset, source.byteLength);
    if (source instanceof ArrayBuffer) return new Uint8Array(source);
    throw new TypeError('Only an ArrayBuffer or a view of one can be decoded');
  }

  class TextEncoder {
    get encoding() {
      return 'utf-8';
    }

    encode(text = ''): Uint8Array<ArrayBuffer> {
      return fromBase64(callSync('encode', `${text}`));
    }

    encodeInto(text: string, target: Uint8Array): { read: number; written: number } {
      const input = `${text}`;
      const bytes = this.encode(input);
      if (bytes.length <= target.length) {
        target.set(bytes);
        return { read: input.length, written: bytes.length };
      }
      // Don't write a partial character: step back over UTF-8 continuation bytes.
      let written = target.length;
      while (((bytes[written] ?? 0) & 0xc0) === 0x80) written--;
      const part = bytes.subarray(0, written);
      target.set(part);
      return { read: new TextDecoder('utf-8', { ignoreBOM: true }).decode(part).length, written };
    }
  }

  class TextDecoder {
    readonly encoding: string;
    readonly fatal: boolean;
    readonly ignoreBOM: boolean;
    /** The id of the host-side decoder that buffers a character split across chunks. */
    #stream = 0;

    constructor(label = 'utf-8', options: { fatal?: boolean; ignoreBOM?: boolean } = {}) {
      this.encoding = callSync('encoding', `${label}`);
      this.fatal = !!options.fatal;
      this.ignoreBOM = !!options.ignoreBOM;
    }

    decode(source?: Bytes, options: { stream?: boolean } = {}): string {
      const { encoding, fatal, ignoreBOM } = this;
      const more = !!options.stream;
      if (more) this.#stream ||= ++streams;
      const decodeOptions = JSON.stringify({ encoding, fatal, ignoreBOM, stream: this.#stream, more });
      if (!more) this.#stream = 0;
      return callSync('decode', decodeOptions, source === undefined ? '' : bytesOf(source).toBase64());
    }
  }

  return {
    TextEncoder,
    TextDecoder,
    atob: (text: string) => callSync('atob', `${text}`),
    btoa: (text: string) => callSync('btoa', `${text}`),
  };
}
