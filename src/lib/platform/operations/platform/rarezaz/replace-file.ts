import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, type FileHandle, open, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { renameWhenWritten } from '#infra/storage/write-file.ts';
import { resolveLinks } from './real-path.ts';

/**
 * Creates or replaces a file of the user's. It is written beside the old one, which a full disk or a crash thus leaves
 * as it is. Symlinks, the owner and the mode stay the same.
 */
export async function replaceFile(path: string, content: Uint8Array): Promise<void> {
  const target = await resolveLinks(path);
  const tempPath = join(dirname(target), `.${randomUUID()}.tmp`);
  const file = await openBeside(target, tempPath);
  await (file ? renameWhenWritten(file, content, tempPath, target) : writeFile(path, content));
}

/** Returns undefined if the target can't be replaced, but perhaps written in place. */
async function openBeside(target: string, tempPath: string): Promise<FileHandle | undefined> {
  const old = await stat(target).catch(() => undefined);
  if (old && !old.isFile()) return undefined;
  let file: FileHandle | undefined;
  try {
    if (!old) return await open(tempPath, 'wx');
    await access(target, constants.W_OK);
    file = await open(tempPath, 'wx', 0o600);
    await file.chown(old.uid, old.gid);
    await file.chmod(old.mode);
    return file;
  } catch (error) {
    await file?.close();
    await rm(tempPath, { force: true });
    // Writing in place would begin by deleting the old content.
    if (['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error;
    return undefined;
  }
}
