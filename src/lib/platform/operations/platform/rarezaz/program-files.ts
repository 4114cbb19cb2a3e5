import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { PACKAGE_FILE_TYPE } from '#rarezaz/shared/product.ts';

/**
 * Extensions that an OS executes or installs on open. One list for all platforms, so that apps behave the same
 * everywhere.
 */
const PROGRAM_EXTENSIONS = [
  // Windows
  'appinstaller application appref-ms appx appxbundle bat chm cmd com cpl diagcab exe gadget hta inf jar jnlp js jse lnk',
  'msc msi msix msixbundle msp msu pif pl ps1 py pyc pyw pyz pyzw rb reg scf scr sct settingcontent-ms shb shs url vb vbe',
  'vbs vsto website ws wsc wsf wsh xll',
  // macOS
  'action app applescript command fileloc inetloc mobileconfig mpkg pkg prefpane saver scpt scptd terminal tool webloc',
  'workflow',
  // Linux
  'appimage deb desktop flatpak flatpakref rpm run sh snap',
  // This host installs and starts an app package that is opened.
  PACKAGE_FILE_TYPE.extension,
].join(' ');

// Windows ignores trailing dots and spaces, and a colon starts an alternate data stream.
const PROGRAM_NAME = new RegExp(`\\.(${PROGRAM_EXTENSIONS.replaceAll(' ', '|')})[. ]*(:[^/\\\\]*)?$`, 'i');

/** The magic numbers of scripts and native executables, in hex. */
const PROGRAM_HEADS = ['2321', '4d5a', '7f454c46', 'feedface', 'feedfacf', 'cefaedfe', 'cffaedfe', 'cafebabe'];

/** Whether opening the path would run a program instead of showing a document. */
export async function isProgram(path: string): Promise<boolean> {
  if (PROGRAM_NAME.test(path)) return true;
  // A missing path is no program; opening it reports the error.
  const stats = await stat(path).catch(() => undefined);
  if (stats?.isDirectory()) return exists(join(path, 'Contents', 'Info.plist'));
  const executable = constants.S_IXUSR | constants.S_IXGRP | constants.S_IXOTH;
  if (!stats?.isFile() || (stats.mode & executable) === 0) return false;
  const head = await readHead(path);
  return head === undefined || PROGRAM_HEADS.some(start => head.startsWith(start));
}

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** Returns undefined for an unreadable file, which may still be executable. */
async function readHead(path: string): Promise<string | undefined> {
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0);
    return buffer.toString('hex', 0, bytesRead);
  } catch {
    return undefined;
  }
}
