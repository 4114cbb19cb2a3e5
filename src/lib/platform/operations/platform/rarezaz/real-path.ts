import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/**
 * Where a path leads once every link is followed. What isn't there yet stands in its folder. A link to something missing
 * fails like a missing file: writing through it would make a file that nobody can place beforehand.
 */
export async function resolveLinks(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    const missing = (error as NodeJS.ErrnoException).code === 'ENOENT';
    const isLink = await lstat(path).then(
      () => true,
      () => false,
    );
    if (!missing || isLink || dirname(path) === path) throw error;
    return join(await resolveLinks(dirname(path)), basename(path));
  }
}
