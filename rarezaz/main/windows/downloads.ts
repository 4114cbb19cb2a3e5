import { mkdir, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { DesktopShell, SchemeHandler } from '#rarezaz/shell/desktop-shell.ts';

/** Saves the file at an address of the host's own scheme. Resolves with its path, or with nothing when there is none. */
export type SaveDownload = (url: string) => Promise<string | undefined>;

/** Saves files of apps among the person's downloads, never in the place of another file. */
export const downloadsTo =
  (shell: Pick<DesktopShell, 'getPath'>, read: SchemeHandler): SaveDownload =>
  async url => {
    const { status, body } = await read({ url });
    if (status !== 200 || body === undefined) return undefined;
    return writeBeside(shell.getPath('downloads'), downloadName(url), body);
  };

/** The name that the page gives, else the file's own. Only its last part counts: no page chooses the folder. */
export function downloadName(url: string): string {
  const { pathname, searchParams } = new URL(url);
  const names = [searchParams.get('filename') ?? '', decodeURIComponent(basename(pathname))];
  // A name that begins with a dot would be hidden, or be a folder.
  const [name = 'download'] = names.map(text => text.split(/[/\\]/).at(-1)?.replace(/^\.+/, '')).filter(Boolean);
  // Windows takes these for something else than part of a name.
  return name.replace(/[\p{Cc}<>:"|?*]/gu, '_');
}

async function writeBeside(folder: string, name: string, content: Uint8Array | string): Promise<string> {
  // Names often hold texts of the app's, and file systems take 255 bytes.
  const ending = firstBytes(40, extname(name));
  const stem = firstBytes(200, basename(name, extname(name)));
  await mkdir(folder, { recursive: true });
  for (let copy = 0; ; copy++) {
    const path = join(folder, `${stem}${copy === 0 ? '' : ` (${copy})`}${ending}`);
    try {
      await writeFile(path, content, { flag: 'wx' });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      await rm(path, { force: true });
      throw error;
    }
  }
}

/** As much of the text as fits, in whole characters. */
const firstBytes = (length: number, text: string): string =>
  text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(length)).read);
