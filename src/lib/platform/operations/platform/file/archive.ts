// Archives from strangers: a small one can unpack to more than the machine has, so the stated sizes are tested first.

const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;
const ZIP_START = [0x50, 0x4b];

/** Fails for an archive that would unpack to more than the host can take. Files of other kinds pass. */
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

/** One entry of an archive. Fails when there is none, or none that can be unpacked. */
export async function readArchiveEntry(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  await assertUnpackable(bytes);
  const { unzipSync } = await import('fflate');
  const entry = unzipSync(bytes, { filter: entry => entry.name === name })[name];
  if (!entry) throw new Error(`the archive has no entry ${name}`);
  return entry;
}
