import { copyFileSync, mkdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, sep } from 'node:path';
import { BUILD } from '#base/build-settings.ts';

const here = import.meta.dirname;

/** Holds the whole program. In a package, this module is bundled into its folder "app", with the pages and the icon. */
export const PROGRAM_FOLDER = BUILD ? join(here, '..') : join(here, '..', '..', '..');

export const PROGRAM_FILES = BUILD
  ? { script: join(PROGRAM_FOLDER, 'AppRun'), pages: join(here, 'pages'), icon: join(here, 'icon.svg') }
  : {
      script: join(PROGRAM_FOLDER, 'scripts', 'kivo-rarezaz'),
      pages: join(PROGRAM_FOLDER, 'dist', 'pages'),
      icon: join(PROGRAM_FOLDER, 'rarezaz', 'renderer', 'icon.svg'),
    };

/**
 * The AppImage that contains the script, if any. An image is mounted at a different path on every run, so launchers,
 * the login item and the URL scheme handler must point to the image itself.
 */
export function enclosingAppImage(script: string, { APPIMAGE, APPDIR } = process.env): string | undefined {
  // The variables are inherited, for example from a terminal that is itself an AppImage.
  const isAnotherImage = APPDIR && !script.startsWith(APPDIR + sep);
  return APPIMAGE && !isAnotherImage ? APPIMAGE : undefined;
}

/**
 * The command line that starts the image. Without FUSE it has to unpack itself, as it did for this run: the user asked for
 * that with a variable, or with an option that only the image sees. It runs whatever is in `TMPDIR`
 * under its name, so other users must not be able to write there.
 */
export function imageCommand(image: string, env = process.env): string[] {
  const { APPDIR = '' } = env;
  if (!basename(APPDIR).startsWith('appimage_extracted_')) return [image];
  const parent = dirname(APPDIR);
  const isShared = (statSync(parent).mode & 0o022) !== 0;
  const folder = isShared ? cacheFolder(env) : parent;
  return ['env', 'APPIMAGE_EXTRACT_AND_RUN=1', `TMPDIR=${folder}`, image];
}

/** Where the image also keeps its copy of Node. The image makes the folder if need be. */
function cacheFolder({ XDG_CACHE_HOME = '' }: NodeJS.ProcessEnv): string {
  return join(isAbsolute(XDG_CACHE_HOME) ? XDG_CACHE_HOME : join(homedir(), '.cache'), 'kivo-rarezaz');
}

/** Copies a file out of the image, for desktop entries that outlive its mount. Returns the path to use. */
export function copyOutOfImage(file: string, folder: string): string {
  const copy = join(folder, basename(file));
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    copyFileSync(file, copy);
    return copy;
  } catch (error) {
    console.warn(`[host] could not copy ${basename(file)} out of the image:`, (error as Error).message);
    return file;
  }
}
