import { join, sep } from 'node:path';

/**
 * The file that starts this host, for launchers, the login item and the URL scheme handler. An AppImage is mounted at a
 * different path on every run, so they must point to the image itself.
 */
export function hostExecutable(root: string, { APPIMAGE, APPDIR }: NodeJS.ProcessEnv = process.env): string {
  // The variables are inherited, for example from a terminal that is itself an AppImage.
  const isAnotherImage = APPDIR && !(root + sep).startsWith(APPDIR + sep);
  return APPIMAGE && !isAnotherImage ? APPIMAGE : join(root, 'scripts', 'kivo-rarezaz');
}
