// Without FUSE, an image unpacks itself into the temporary folder and leaves 181 MB there for each version.
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename } from 'node:path';

/** Removes the unpacked image that this process runs from, unless another host has just started from it. */
export function removeUnpackedImage(folder = process.env.APPDIR ?? ''): void {
  if (!basename(folder).startsWith('appimage_extracted_') || isInUse(folder)) return;
  rmSync(folder, { recursive: true, force: true });
}

const isInUse = (folder: string): boolean =>
  readdirSync('/proc').some(
    pid => pid !== String(process.pid) && /^\d+$/.test(pid) && commandLine(pid).includes(folder),
  );

function commandLine(pid: string): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  } catch {
    // It has ended.
    return '';
  }
}
