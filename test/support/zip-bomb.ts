import { constants, deflateRawSync } from 'node:zlib';
import { type Zippable, zipSync } from 'fflate';

/** An archive of `files` plus an entry that unpacks to 257 MiB, while its headers declare no size at all. */
export function zipBomb(name: string, files: Zippable = {}): Buffer {
  const mebibyte = deflateRawSync(new Uint8Array(1024 * 1024), { finishFlush: constants.Z_FULL_FLUSH });
  const stream = Buffer.concat([...Array.from({ length: 257 }, () => mebibyte), deflateRawSync('')]);
  // Stored as it is, then relabelled as deflated.
  const archive = Buffer.from(zipSync({ ...files, [name]: [stream, { level: 0 }] }));
  const centralHeader = archive.lastIndexOf(name) - 46;
  const localHeader = archive.readUInt32LE(centralHeader + 42);
  for (const method of [localHeader + 8, centralHeader + 10]) {
    archive.writeUInt16LE(8, method);
    archive.writeUInt32LE(0, method + 14);
  }
  return archive;
}
