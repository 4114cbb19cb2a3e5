// An image is mounted anew on every start, so the kernel never has its Node in the page cache, and paging it in through
// FUSE delays the first window by a quarter of a second. So the host keeps a copy in the user's cache folder, which
// `AppRun` prefers. The copy may be deleted at any time.
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';

/** Copies the executable to `copy`, and removes everything else in that folder: other versions and partial copies. */
export async function cacheNode(executable: string, copy: string): Promise<void> {
  const folder = dirname(copy);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const name of await readdir(folder)) await rm(join(folder, name), { force: true });
  // Flushed and renamed, because a truncated copy would keep the host from ever starting again.
  const draft = `${copy}.${process.pid}`;
  try {
    // Not `copyFile`, which would keep the process from exiting until it is done.
    await pipeline(createReadStream(executable), createWriteStream(draft, { mode: 0o700, flush: true }));
    await rename(draft, copy);
  } finally {
    await rm(draft, { force: true });
  }
}
