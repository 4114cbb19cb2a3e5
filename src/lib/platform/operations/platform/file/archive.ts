// Zip bomb protection: an untrusted archive's declared sizes are checked before anything is unpacked.

const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;
const ZIP_START = [0x50, 0x4b];

/** Throws if the archive would unpack to more than the limit. Files that aren't ZIP archives pass. */
export async function assertUnpackable(bytes: Uint8Array): Promise<void> {
  if (!ZIP_START.every((byte, index) => bytes[index] === byte)) return;
  let size = 0;
  const { unzipSync } = await import('fflate');
  unzipSync(bytes, {
    filter(entry) {
      size += entry.originalSize;
      return false;
    },
  });
  if (size > MAX_UNPACKED_BYTES) throw new Error(`the file unpacks to ${size} bytes, more than can be read`);
}

/** Unpacks one entry. Throws if it is missing or corrupt. */
export async function readArchiveEntry(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  await assertUnpackable(bytes);
  const { unzipSync } = await import('fflate');
  const entry = unzipSync(bytes, { filter: entry => entry.name === name })[name];
  if (!entry) throw new Error(`the archive has no entry ${name}`);
  return entry;
}
