export interface ValueCodec {
  write(value: unknown): string;
  read(text: string): unknown;
}

/**
 * Serializes WebCrypto arguments and results as JSON: bytes as Base64, keys through `packKey`. Both sides of the
 * boundary use this function (the context has its own copy). Arrays are tagged, so a plain object can't pose as bytes
 * or a key.
 */
export function makeValueCodec<Key extends object>(
  isKey: (value: object) => value is Key,
  packKey: (key: Key) => unknown,
  unpackKey: (packed: unknown) => Key,
): ValueCodec {
  const { parse, stringify } = JSON;
  const { fromBase64 } = Uint8Array;

  function pack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (isKey(value)) return ['key', pack(packKey(value))];
    if (value instanceof ArrayBuffer) return ['buffer', new Uint8Array(value).toBase64()];
    if (ArrayBuffer.isView(value)) {
      const { buffer, byteOffset, byteLength } = value as ArrayBufferView<ArrayBuffer>;
      return ['bytes', new Uint8Array(buffer, byteOffset, byteLength).toBase64()];
    }
    if (Array.isArray(value)) return ['list', value.map(pack)];
    return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, pack(part)]));
  }

  function unpack(packed: unknown): unknown {
    if (typeof packed !== 'object' || packed === null) return packed;
    if (!Array.isArray(packed)) {
      return Object.fromEntries(Object.entries(packed).map(([name, part]) => [name, unpack(part)]));
    }
    const [kind, content] = packed;
    if (kind === 'key') return unpackKey(unpack(content));
    if (kind === 'buffer') return fromBase64(content).buffer;
    return kind === 'bytes' ? fromBase64(content) : content.map(unpack);
  }

  return { write: value => stringify(pack(value)), read: text => unpack(parse(text)) };
}
