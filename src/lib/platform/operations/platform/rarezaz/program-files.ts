import { constants } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** What the systems start when it is opened. One list for all, so that an app behaves alike on each. */
const PROGRAM_EXTENSIONS = [
  // Windows
  'appinstaller application appref-ms appx appxbundle bat chm cmd com cpl diagcab exe gadget hta inf jar jnlp js jse lnk',
  'msc msi msix msixbundle msp msu pif pl ps1 py pyc pyw pyz pyzw rb reg scf scr sct settingcontent-ms shb shs url vb vbe',
  'vbs vsto website ws wsc wsf wsh xll',
  // macOS
  'action app applescript command fileloc inetloc mobileconfig mpkg pkg prefpane saver scpt scptd terminal tool webloc',
  'workflow',
  // Linux
  'appimage desktop flatpakref run sh',
].join(' ');

// Windows ignores dots and blanks at the end of a name, and opens a file by the part before a colon.
const PROGRAM_NAME = new RegExp(`\\.(${PROGRAM_EXTENSIONS.replaceAll(' ', '|')})[. ]*(:[^/\\\\]*)?$`, 'i');

/** The first bytes of scripts and of native programs, in hexadecimal. */
const PROGRAM_HEADS = ['2321', '4d5a', '7f454c46', 'feedface', 'feedfacf', 'cefaedfe', 'cffaedfe', 'cafebabe'];

/** Whether opening the path would start a program in place of showing something. */
export async function isProgram(path: string): Promise<boolean> {
  if (PROGRAM_NAME.test(path)) return true;
  const facts = await stat(path).catch(() => undefined);
  if (facts?.isDirectory()) return exists(join(path, 'Contents', 'Info.plist'));
  const executable = constants.S_IXUSR | constants.S_IXGRP | constants.S_IXOTH;
  if (!facts?.isFile() || (facts.mode & executable) === 0) return false;
  const head = await readHead(path);
  return head === undefined || PROGRAM_HEADS.some(start => head.startsWith(start));
}

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** Nothing for a file that can't be read: such a one can still be run. */
async function readHead(path: string): Promise<string | undefined> {
  try {
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0);
    return buffer.toString('hex', 0, bytesRead);
  } catch {
    return undefined;
  }
}
