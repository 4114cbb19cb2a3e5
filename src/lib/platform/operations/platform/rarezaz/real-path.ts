import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/**
 * Like `realpath`, but a missing file is resolved through its parent. A dangling symlink throws ENOENT: writing through
 * it would create a file at a location that can't be checked beforehand.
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
