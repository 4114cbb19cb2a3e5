import { type FileHandle, mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

/**
 * Writes a file atomically and durably: a crash or power cut leaves either the old or the new content. Creates missing
 * folders. Only the owner can read what it creates.
 *
 * `tempPath` is the temporary file; it must be on the same file system and not shared with another write. A
 * killed process can leave it behind, and the next write overwrites it.
 */
export async function writeFileAtomically(
  path: string,
  content: Uint8Array | string,
  tempPath = `${path}.tmp`,
): Promise<void> {
  const folder = dirname(path);
  const firstCreated = await mkdir(folder, { recursive: true, mode: 0o700 });
  await mkdir(dirname(tempPath), { recursive: true, mode: 0o700 });
  await renameWhenWritten(await open(tempPath, 'w', 0o600), content, tempPath, path);
  const top = firstCreated ? dirname(firstCreated) : folder;
  for (let entry = folder; ; entry = dirname(entry)) {
    await syncFolder(entry);
    if (entry.length <= top.length) break;
  }
}

/** Writes the open temporary file and moves it to `path`. Removes it if that fails. */
export async function renameWhenWritten(
  file: FileHandle,
  content: Uint8Array | string,
  tempPath: string,
  path: string,
): Promise<void> {
  try {
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(tempPath, path);
  } catch (error) {
    await rm(tempPath, { force: true });
    throw error;
  }
}

/** A rename is only durable once its directory is fsynced. Windows doesn't need this and can't open directories. */
async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
