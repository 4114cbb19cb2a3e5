import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '#infra/storage/write-file.ts';

/**
 * Returns the URL of the real service to use, or undefined for the demo. A `requested` URL is remembered until "demo"
 * is requested: launchers and links don't get the terminal's environment, and the demo's answers would clear the
 * revocation marks of real apps.
 */
export async function chooseCloudUrl(userData: string, requested: string | undefined): Promise<string | undefined> {
  const path = join(userData, 'cloud-url');
  if (!requested) return readRemembered(path);
  if (requested === 'demo') {
    await rm(path, { force: true });
    return undefined;
  }
  if (!/^https?:$/.test(URL.parse(requested)?.protocol ?? '')) {
    throw new Error(`KIVO_CLOUD_URL must be an http(s) URL or "demo", not "${requested}".`);
  }
  await writeFileAtomically(path, `${requested}\n`);
  return requested;
}

async function readRemembered(path: string): Promise<string | undefined> {
  try {
    return (await readFile(path, 'utf8')).trim() || undefined;
  } catch (error) {
    // Any other error must not silently switch the host to the demo.
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
    throw error;
  }
}
