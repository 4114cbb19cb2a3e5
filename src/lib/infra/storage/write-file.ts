import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

/**
 * Writes a file so that a crash, a kill or a power cut leaves either the earlier content or the new one, never a part.
 * Once this has returned, the file is on the disk. Missing folders are made. `draft` is where the content grows: on the
 * same disk, and no other write's. A kill can leave it there, for the next write to replace.
 */
export async function writeWholeFile(path: string, content: Uint8Array | string, draft = `${path}.tmp`): Promise<void> {
  const folder = dirname(path);
  const firstMade = await mkdir(folder, { recursive: true });
  await mkdir(dirname(draft), { recursive: true });
  try {
    const file = await open(draft, 'w');
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(draft, path);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
  const top = firstMade ? dirname(firstMade) : folder;
  for (let entry = folder; ; entry = dirname(entry)) {
    await syncFolder(entry);
    if (entry.length <= top.length) break;
  }
}

/** A new name lasts only once its folder is written too. Windows does so by itself and opens no folders. */
async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
