// The program's own entries in the desktop's menu and in the list of what starts at login.
import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '#base/error-message.ts';
import { desktopEntryExec, entryCommand } from '#modules/rarezaz/launcher-format.ts';
import type { FileType } from '../desktop-shell.ts';
import { systemPath } from './system.ts';

const run = promisify(execFile);

/** The name of the program's desktop entry, without ".desktop". */
export const desktopId = (appName: string): string => appName.toLowerCase().replaceAll(' ', '-');

export interface Program {
  readonly appName: string;
  readonly startCommand: readonly string[];
  readonly icon: string;
}

/** Registers the program as the handler of a URL scheme and a file type. Resolves with whether that succeeded. */
export async function registerHandlers(
  scheme: string,
  fileType: FileType,
  { appName, startCommand, icon }: Program,
): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const file = `${desktopId(appName)}.desktop`;
  const path = join(data, 'applications', file);
  const mimeTypes = [`x-scheme-handler/${scheme}`, fileType.mimeType];
  // xdg-open's generic fallback, for bare desktops, doesn't parse quotes in Exec.
  const isPlain = startCommand.every(argument => /^[\w/.+=-]+$/.test(argument));
  const program = isPlain ? startCommand.join(' ') : desktopEntryExec(startCommand);
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=env ${OPENED}=%u ${program}`,
    `Icon=${icon}`,
    'Categories=Utility;',
    'StartupWMClass=kivo-rarezaz',
    `MimeType=${mimeTypes.join(';')};`,
    '',
  ];
  try {
    await redirectMovedEntries(scheme, { appName, startCommand });
    // Another installation of the program, such as a checkout beside an image, keeps its entry.
    const registered = programOf(await readEntry(path));
    if (registered && registered !== programOf(entry.join('\n')) && existsSync(registered)) return true;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, entry.join('\n'));
    await run('xdg-mime', ['default', file, ...mimeTypes]);
    await defineFileType(join(data, 'mime'), fileType);
    return true;
  } catch (error) {
    console.warn(`[shell] could not register ${appName} with the desktop:`, errorMessage(error));
    return false;
  }
}

/**
 * The variable in which the desktop passes a link or a file. Other local users can read command lines, and a sign-in link
 * holds a token. Some openers ignore the variable and add an argument instead.
 */
const OPENED = 'KIVO_OPENED';

/** The program's arguments, with what the desktop wants to open. Removes links from the process's command line. */
export function startArguments(): string[] {
  const { argv0, execArgv, argv, env } = process;
  const isLink = (argument: string) => argument.includes('://');
  if (argv.some(isLink)) process.title = [argv0, ...execArgv, ...argv.slice(1).filter(each => !isLink(each))].join(' ');
  const { [OPENED]: opened } = env;
  delete env[OPENED];
  return [...argv.slice(2), ...(opened ? [opened] : [])];
}

/**
 * Corrects the login item and apps' launchers if their program is gone, because the user has moved or renamed it.
 */
async function redirectMovedEntries(scheme: string, { appName, startCommand }: Omit<Program, 'icon'>): Promise<void> {
  const launchers = join(homedir(), '.local', 'share', 'applications');
  const names = await readdir(launchers).catch(() => []);
  const paths = names.filter(name => /^kivo-.+\.desktop$/.test(name)).map(name => join(launchers, name));
  for (const path of [...paths, autostartPath(appName)]) {
    const entry = await readEntry(path);
    const { variables, program, args } = entryCommand(entry);
    const isOurs = path === autostartPath(appName) || args.at(-1)?.startsWith(`${scheme}://`);
    if (!program || !isOurs || existsSync(program)) continue;
    const dataFolder = variables.filter(variable => variable.startsWith('KIVO_'));
    const command = [...(dataFolder.length > 0 ? ['env', ...dataFolder] : []), ...startCommand, ...args];
    await writeFile(
      path,
      entry.replace(/^Exec=.*$/m, () => `Exec=${desktopEntryExec(command)}`),
    );
  }
}

export const autostartPath = (appName: string): string =>
  join(systemPath('appData', appName), 'autostart', `${desktopId(appName)}.desktop`);

const readEntry = (path: string): Promise<string> => readFile(path, 'utf8').catch(() => '');

const programOf = (entry: string): string | undefined => entryCommand(entry).program;

/** Adds the type to the user's MIME database, unless it is there already: rebuilding the database is slow. */
async function defineFileType(database: string, { mimeType, extension, name }: FileType): Promise<void> {
  const globs = await readFile(join(database, 'globs2'), 'utf8').catch(() => '');
  if (globs.includes(`:${mimeType}:*.${extension}\n`)) return;
  const definition = `<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="${mimeType}">
    <comment>${name}</comment>
    <glob pattern="*.${extension}"/>
  </mime-type>
</mime-info>
`;
  mkdirSync(join(database, 'packages'), { recursive: true });
  writeFileSync(join(database, 'packages', `${mimeType.replace('/', '-')}.xml`), definition);
  await run('update-mime-database', [database]);
}
