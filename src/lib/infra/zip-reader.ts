// A ZIP reader for untrusted archives. Unlike `unzipSync`, it never trusts the sizes that an archive declares: zlib
// enforces the limit while inflating, off the main thread.
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';

export interface ZipLimits {
  /** For all unpacked entries together. */
  readonly maxBytes: number;
  readonly maxEntries: number;
}

export class ZipLimitError extends Error {
  override readonly name = 'ZipLimitError';
}

interface Entry {
  readonly method: number;
  readonly checksum: number;
  readonly compressedSize: number;
  readonly headerOffset: number;
}

const SIGNATURES = { local: 0x04034b50, central: 0x02014b50, end: 0x06054b50, zip64Locator: 0x07064b50 };
const METHODS = { stored: 0, deflated: 8 };
/** A 32-bit field with this value is stored in a ZIP64 record instead. */
const IN_ZIP64 = 0xffffffff;

const inflate = promisify(inflateRaw);
const tooLarge = () => new ZipLimitError('the archive is too large when unpacked');

/** Throws a `ZipLimitError` when a limit is exceeded, and other errors for a malformed archive. */
export class ZipReader {
  readonly #archive: Buffer;
  readonly #entries = new Map<string, Entry>();
  #bytesLeft: number;

  constructor(bytes: Uint8Array, { maxBytes, maxEntries }: ZipLimits) {
    const archive = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    this.#archive = archive;
    this.#bytesLeft = maxBytes;
    let at = centralDirectoryOffset(archive);
    for (let count = 1; archive.readUInt32LE(at) === SIGNATURES.central; count++) {
      if (count > maxEntries) throw new ZipLimitError('the archive has too many entries');
      const nameEnd = at + 46 + archive.readUInt16LE(at + 28);
      const extraEnd = nameEnd + archive.readUInt16LE(at + 30);
      const name = archive.toString('utf8', at + 46, nameEnd);
      if (!name.endsWith('/')) this.#entries.set(name, readEntry(archive, at, archive.subarray(nameEnd, extraEnd)));
      at = extraEnd + archive.readUInt16LE(at + 32);
    }
    // Thousands of entries could share one long stream that unpacks to nothing, which the byte limit never stops.
    const packedBytes = this.#entries.values().reduce((sum, entry) => sum + entry.compressedSize, 0);
    if (packedBytes > archive.length) throw new Error('the entries overlap');
  }

  /** The file entries in archive order, without directories. */
  get names(): Iterable<string> {
    return this.#entries.keys();
  }

  /** Unpacks an entry, or returns undefined if there is none. */
  async read(name: string): Promise<Buffer | undefined> {
    const entry = this.#entries.get(name);
    if (!entry) return undefined;
    const bytes = await this.#unpack(entry);
    this.#bytesLeft -= bytes.byteLength;
    if (this.#bytesLeft < 0) throw tooLarge();
    if (crc32(bytes) !== entry.checksum) throw new Error(`the entry ${name} is damaged`);
    return bytes;
  }

  async #unpack({ method, compressedSize, headerOffset: at }: Entry): Promise<Buffer> {
    const archive = this.#archive;
    if (archive.readUInt32LE(at) !== SIGNATURES.local) throw new Error('no local file header');
    const start = at + 30 + archive.readUInt16LE(at + 26) + archive.readUInt16LE(at + 28);
    const data = archive.subarray(start, start + compressedSize);
    if (method === METHODS.stored) return data;
    if (method !== METHODS.deflated) throw new Error(`unsupported compression method ${method}`);
    return inflate(data, { maxOutputLength: this.#bytesLeft + 1, chunkSize: 64 * 1024 }).catch(error => {
      throw error.code === 'ERR_BUFFER_TOO_LARGE' ? tooLarge() : error;
    });
  }
}

function centralDirectoryOffset(archive: Buffer): number {
  // The end record is 22 bytes long and may be followed by a comment of up to 64 KiB.
  const last = archive.length - 22;
  for (let at = last; at >= Math.max(0, last - 0xffff); at--) {
    if (archive.readUInt32LE(at) !== SIGNATURES.end) continue;
    const isZip64 = at >= 20 && archive.readUInt32LE(at - 20) === SIGNATURES.zip64Locator;
    return isZip64 ? readUInt64(archive, readUInt64(archive, at - 12) + 48) : archive.readUInt32LE(at + 16);
  }
  throw new Error('no end of central directory');
}

function readEntry(archive: Buffer, at: number, extraFields: Buffer): Entry {
  // The ZIP64 extra field holds only the values that overflowed, in this order.
  let zip64Index = 0;
  const [, compressedSize = 0, headerOffset = 0] = [24, 20, 42].map(offset => {
    const value = archive.readUInt32LE(at + offset);
    return value === IN_ZIP64 ? readUInt64(zip64Field(extraFields), 8 * zip64Index++) : value;
  });
  const checksum = archive.readUInt32LE(at + 16);
  return { method: archive.readUInt16LE(at + 10), checksum, compressedSize, headerOffset };
}

function zip64Field(extraFields: Buffer): Buffer {
  let at = 0;
  while (extraFields.readUInt16LE(at) !== 1) at += 4 + extraFields.readUInt16LE(at + 2);
  return extraFields.subarray(at + 4);
}

const readUInt64 = (bytes: Buffer, at: number): number => Number(bytes.readBigUInt64LE(at));
