import { execFile, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir, release } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { PathName } from '../desktop-shell.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** Where this desktop keeps the person's things. */
export function systemPath(name: PathName, appName: string, env: Environment = process.env): string {
  const home = homedir();
  switch (name) {
    case 'home':
      return home;
    case 'documents':
      return chosenFolder('DOCUMENTS', env) ?? join(home, 'Documents');
    case 'downloads':
      return chosenFolder('DOWNLOAD', env) ?? join(home, 'Downloads');
    case 'appData':
      if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
      if (process.platform === 'win32') return env.APPDATA ?? join(home, 'AppData', 'Roaming');
      return configFolder(env);
    case 'userData':
      // A host with a data folder of its own, as in tests, never meets the person's windows, lock and storage.
      return env.KIVO_RAREZAZ_DATA_DIR
        ? join(env.KIVO_RAREZAZ_DATA_DIR, 'shell')
        : join(systemPath('appData', appName, env), appName);
  }
}

function configFolder(env: Environment): string {
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** Linux desktops let people choose, and translate, the names of these folders. */
function chosenFolder(name: string, env: Environment): string | undefined {
  if (process.platform !== 'linux') return undefined;
  try {
    const settings = readFileSync(join(configFolder(env), 'user-dirs.dirs'), 'utf8');
    const folder = new RegExp(`^\\s*XDG_${name}_DIR="(.+)"`, 'm').exec(settings)?.[1];
    return folder?.replace(/^\$HOME/, homedir());
  } catch {
    return undefined;
  }
}

export function systemVersion(): string {
  if (process.platform !== 'darwin') return release();
  // The kernel counts differently from the system that people know.
  const about = readFileSync('/System/Library/CoreServices/SystemVersion.plist', 'utf8');
  return /<key>ProductVersion<\/key>\s*<string>(.+?)</.exec(about)?.[1] ?? release();
}

/** The languages that the person reads, the most wanted first. */
export function systemLanguages(env: Environment = process.env): readonly string[] {
  const names = [...(env.LANGUAGE ?? '').split(':'), env.LC_ALL || env.LC_MESSAGES || env.LANG || ''];
  const tags = names
    .map(name => name.replace(/[.@].*/, '').replace('_', '-'))
    .filter(tag => /^[a-z]{2,3}\b/i.test(tag));
  return tags.length > 0 ? [...new Set(tags)] : [Intl.DateTimeFormat().resolvedOptions().locale];
}

/**
 * For programs that take or tell names of files: under a plain locale they lose all letters but English ones. That is also
 * what one gets whose locale was never installed.
 */
export function utf8Environment(): NodeJS.ProcessEnv {
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  return !stdout || stdout.trim() === 'UTF-8' ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
}

const darkModeQuestions: Readonly<Record<string, readonly [program: string, args: readonly string[], dark: RegExp]>> = {
  linux: [
    'dbus-send',
    [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.portal.Desktop',
      '/org/freedesktop/portal/desktop',
      'org.freedesktop.portal.Settings.Read',
      'string:org.freedesktop.appearance',
      'string:color-scheme',
    ],
    /uint32 1\b/,
  ],
  darwin: ['defaults', ['read', '-g', 'AppleInterfaceStyle'], /Dark/],
  win32: [
    'reg',
    ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize', '/v', 'AppsUseLightTheme'],
    /0x0\b/,
  ],
};

/** Whether the desktop has dark colours, asked before there is a window that could tell. */
export async function systemIsDark(): Promise<boolean> {
  const question = darkModeQuestions[process.platform];
  if (!question || (process.platform === 'linux' && !process.env.DBUS_SESSION_BUS_ADDRESS)) return false;
  const [program, args, dark] = question;
  try {
    const { stdout } = await promisify(execFile)(program, [...args], { timeout: 1000 });
    return dark.test(stdout);
  } catch {
    return false;
  }
}
