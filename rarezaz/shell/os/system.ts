import { execFile, spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, release } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { PathName } from '../desktop-shell.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** The platform's standard folders. */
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
      // A host with its own data folder, as in tests, must not share the user's lock and browser profile.
      return env.KIVO_RAREZAZ_DATA_DIR
        ? join(env.KIVO_RAREZAZ_DATA_DIR, 'shell')
        : join(systemPath('appData', appName, env), appName);
  }
}

function configFolder(env: Environment): string {
  return env.XDG_CONFIG_HOME || join(homedir(), '.config');
}

/** On Linux, users can rename and localize these folders in user-dirs.dirs. */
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
  // `os.release()` is the Darwin kernel's version, not that of macOS.
  const about = readFileSync('/System/Library/CoreServices/SystemVersion.plist', 'utf8');
  return /<key>ProductVersion<\/key>\s*<string>(.+?)</.exec(about)?.[1] ?? release();
}

/** The user's languages, most preferred first. */
export function systemLanguages(env: Environment = process.env): readonly string[] {
  const names = [...(env.LANGUAGE ?? '').split(':'), env.LC_ALL || env.LC_MESSAGES || env.LANG || ''];
  const tags = names
    .map(name => name.replace(/[.@].*/, '').replace('_', '-'))
    .filter(tag => /^[a-z]{2,3}\b/i.test(tag));
  return tags.length > 0 ? [...new Set(tags)] : [defaultLocale()];
}

/** Every `Intl` class reports the same locale, but `DateTimeFormat` would delay the start by 20 ms to load its data. */
export const defaultLocale = (): string => new Intl.PluralRules().resolvedOptions().locale;

/**
 * An environment for programs that handle file names. Under the C locale, which is also the fallback for a locale that
 * isn't installed, they garble non-ASCII characters.
 */
export function utf8Environment(): NodeJS.ProcessEnv {
  const { stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' });
  return !stdout || stdout.trim() === 'UTF-8' ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
}

/** The address of a Linux desktop's D-Bus session bus, if there is one. */
export function sessionBusAddress(): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env;
  if (process.platform !== 'linux') return undefined;
  if (DBUS_SESSION_BUS_ADDRESS) return DBUS_SESSION_BUS_ADDRESS;
  return XDG_RUNTIME_DIR && existsSync(`${XDG_RUNTIME_DIR}/bus`) ? `unix:path=${XDG_RUNTIME_DIR}/bus` : undefined;
}

export const hasX11 = (): boolean => process.platform === 'linux' && Boolean(process.env.DISPLAY);

const darkModeQueries: Readonly<Record<string, readonly [program: string, args: readonly string[], dark: RegExp]>> = {
  darwin: ['defaults', ['read', '-g', 'AppleInterfaceStyle'], /Dark/],
  win32: [
    'reg',
    ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize', '/v', 'AppsUseLightTheme'],
    /0x0\b/,
  ],
};

/** Whether macOS or Windows is in dark mode. Needed at startup, before any window can report it. */
export async function systemIsDark(): Promise<boolean> {
  const question = darkModeQueries[process.platform];
  if (!question) return false;
  const [program, args, dark] = question;
  try {
    const { stdout } = await promisify(execFile)(program, [...args], { timeout: 1000 });
    return dark.test(stdout);
  } catch {
    return false;
  }
}
