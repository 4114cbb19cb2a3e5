// The browser's dialect of CBOR: every map and list lies in an envelope, which states its length. Unlike JSON, it carries
// bytes as they are, and the browser reads it much faster.

/** Marks an envelope. Its 32-bit length follows. */
const ENVELOPE = Buffer.of(0xd8, 0x18, 0x5a);
export const ENVELOPE_BYTES = ENVELOPE.length + 4;
export const contentLength = (envelope: Buffer): number => envelope.readUInt32BE(ENVELOPE.length);

const [FALSE, TRUE, NULL, DOUBLE, LIST, MAP, END] = [0xf4, 0xf5, 0xf6, 0xfb, 0x9f, 0xbf, 0xff];
/** The kinds of items that begin with a number: their value or their length. */
const [POSITIVE, NEGATIVE, BYTES, UTF8] = [0, 1, 2, 3];
/** Marks bytes as such. Otherwise they are UTF-16 text. */
const BINARY = 0xd6;

/** Leaves out `undefined`, as JSON does. */
export const encode = (message: object): Buffer => Buffer.concat(partsOf(message));

function partsOf(value: unknown): Buffer[] {
  if (typeof value === 'string') return [head(UTF8, Buffer.byteLength(value)), Buffer.from(value)];
  if (typeof value === 'number') return [number(value)];
  if (typeof value === 'boolean') return [Buffer.of(value ? TRUE : FALSE)];
  if (value === null) return [Buffer.of(NULL)];
  if (value instanceof Uint8Array) {
    return [Buffer.of(BINARY), head(BYTES, value.length), Buffer.from(value.buffer, value.byteOffset, value.length)];
  }
  const items = Array.isArray(value)
    ? value.flatMap(partsOf)
    : Object.entries(value as object).flatMap(([name, member]) =>
        member === undefined ? [] : [...partsOf(name), ...partsOf(member)],
      );
  const content = [Buffer.of(Array.isArray(value) ? LIST : MAP), ...items, Buffer.of(END)];
  const length = Buffer.alloc(4);
  length.writeUInt32BE(content.reduce((sum, part) => sum + part.length, 0));
  return [ENVELOPE, length, ...content];
}

function head(kind: number, value: number): Buffer {
  const bytes = Buffer.of((kind << 5) | 26, 0, 0, 0, 0);
  bytes.writeUInt32BE(value, 1);
  return bytes;
}

function number(value: number): Buffer {
  if (value === (value | 0)) return value < 0 ? head(NEGATIVE, -1 - value) : head(POSITIVE, value);
  const bytes = Buffer.alloc(9, DOUBLE);
  bytes.writeDoubleBE(value, 1);
  return bytes;
}

/** Reads a message, with or without its envelope. */
export function decode(bytes: Buffer): unknown {
  let at = 0;
  const skip = (length: number): number => {
    at += length;
    return at - length;
  };

  function read(): unknown {
    const first = bytes[at++] as number;
    switch (first) {
      case ENVELOPE[0]:
        skip(ENVELOPE_BYTES - 1);
        return read();
      case MAP: {
        const members: [string, unknown][] = [];
        while (bytes[at] !== END) members.push([read() as string, read()]);
        at++;
        return Object.fromEntries(members);
      }
      case LIST: {
        const items: unknown[] = [];
        while (bytes[at] !== END) items.push(read());
        at++;
        return items;
      }
      case DOUBLE:
        return bytes.readDoubleBE(skip(8));
      case BINARY:
        return bytes.subarray(skip(readNumber(bytes[at++] as number)), at);
      case NULL:
        return null;
      case TRUE:
      case FALSE:
        return first === TRUE;
    }
    const value = readNumber(first);
    const kind = first >> 5;
    if (kind === POSITIVE) return value;
    if (kind === NEGATIVE) return -1 - value;
    return bytes.toString(kind === UTF8 ? 'utf8' : 'utf16le', skip(value), at);
  }

  /** The lowest five bits hold a small number, or say in how many bytes it follows. */
  function readNumber(first: number): number {
    const bits = first & 31;
    if (bits < 24) return bits;
    const size = 1 << (bits - 24);
    return bytes.readUIntBE(skip(size), size);
  }

  return read();
}
