import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdtemp, open, readFile, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { errorMessage } from '#base/error-message.ts';
import { withTimeout } from '#base/with-timeout.ts';
import { desktopEntryExec } from '#modules/rarezaz/launcher-format.ts';
import type { FileType } from '../desktop-shell.ts';

const run = promisify(execFile);

/** An opener may block until the program it started exits. Still running after this timeout counts as success. */
const OPENER_TIMEOUT_MS = 3000;

const opener: Readonly<Record<string, readonly [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Opens a URL or path in the user's default program. Rejects when there is none. */
export async function openWithDesktop(target: string): Promise<void> {
  const [program, ...args] = opener[process.platform] ?? ['xdg-open'];
  const folder = await mkdtemp(join(tmpdir(), 'kivo-open-'));
  const path = join(folder, 'stderr');
  const stderr = await open(path, 'w');
  try {
    // The opened program inherits stderr and outlives the host. With a pipe, writing a warning after the host's exit
    // would kill it with SIGPIPE, so use a file.
    const child = spawn(program, [...args, target], { stdio: ['ignore', 'ignore', stderr.fd], detached: true });
    const [code] = await withTimeout(OPENER_TIMEOUT_MS, once(child, 'exit'), [0]);
    if (code !== 0) throw new Error((await readFile(path, 'utf8')).trim() || `${program} failed`);
  } finally {
    await stderr.close();
    // A leftover temp folder is no reason to fail.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** On Linux this only opens the folder; selecting the file takes a file manager on the session bus. */
export async function revealInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  // explorer exits with 1 even on success.
  if (process.platform === 'win32') return void (await run('explorer', [`/select,${path}`]).catch(() => {}));
  await openWithDesktop(dirname(path));
}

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
  const mimeTypes = [`x-scheme-handler/${scheme}`, fileType.mimeType];
  // xdg-open's generic fallback doesn't parse quotes in Exec.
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
    mkdirSync(join(data, 'applications'), { recursive: true });
    writeFileSync(join(data, 'applications', file), entry.join('\n'));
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
