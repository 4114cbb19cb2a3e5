// An image is mounted anew on every start, so the kernel never has its Node in the page cache, and paging it in through
// FUSE delays the first window by a quarter of a second. So the host keeps a copy in the user's cache folder, which
// `AppRun` prefers. The copy may be deleted at any time, also while it runs.
import { randomUUID } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { access, open, readdir, rename, rm, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** What the copy must leave free. The apps' data is often on the same disk. */
const MIN_FREE_BYTES = 1024 ** 3;

/** Copies the executable to `copy`, in place of other versions and of the drafts of interrupted runs. */
export async function cacheNode(executable: string, copy: string, minFreeBytes = MIN_FREE_BYTES): Promise<void> {
  const folder = dirname(copy);
  for (const name of await readdir(folder)) {
    if (name.startsWith('node-')) await rm(join(folder, name), { force: true });
  }
  const { bavail, bsize } = await statfs(folder);
  if (bavail * bsize - (await stat(executable)).size < minFreeBytes) return;

  // Not named by PID, which two containers that share a home may both have.
  const draft = `${copy}.${randomUUID()}`;
  try {
    await using file = await open(draft, 'wx', 0o700);
    // Throws on a `noexec` mount, where every start would otherwise write a copy that can't run.
    await access(draft, constants.X_OK);
    // Not `copyFile`, which would keep the process from exiting until it is done.
    await file.writeFile(createReadStream(executable));
    await file.sync();
    // Closed before it gets its name: a file that is open for writing can't be executed.
    await file.close();
    await rename(draft, copy);
  } finally {
    await rm(draft, { force: true });
  }
}
