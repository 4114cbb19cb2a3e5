import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdtemp, open, readFile, rm } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { withTimeout } from '#base/with-timeout.ts';

const run = promisify(execFile);

/** Programs that start another one may stay with it until it ends: after this time the hand-over counts as done. */
const HAND_OVER_MS = 3000;

const opener: Readonly<Record<string, readonly [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
};

/** Gives an address or a path to the program that the person has chosen for it. Rejects when there is none. */
export async function openWithDesktop(target: string): Promise<void> {
  const [program, ...args] = opener[process.platform] ?? ['xdg-open'];
  const folder = await mkdtemp(join(tmpdir(), 'kivo-open-'));
  const path = join(folder, 'complaints');
  const complaints = await open(path, 'w');
  try {
    // The person's program inherits all this and goes on without the host. Were it a pipe, a warning written after the
    // host's end would end the program too, with the person's work in it.
    const child = spawn(program, [...args, target], { stdio: ['ignore', 'ignore', complaints.fd], detached: true });
    const [code] = await withTimeout(HAND_OVER_MS, once(child, 'exit'), [0]);
    if (code !== 0) throw new Error((await readFile(path, 'utf8')).trim() || `${program} failed`);
  } finally {
    await complaints.close();
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

export async function revealInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]));
  // Its exit code tells nothing.
  if (process.platform === 'win32') return void (await run('explorer', [`/select,${path}`]).catch(() => {}));
  // A comma would end the list's item.
  const address = pathToFileURL(path).href.replaceAll(',', '%2C');
  const manager = ['--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1'];
  const call = ['org.freedesktop.FileManager1.ShowItems', `array:string:${address}`, 'string:'];
  try {
    await run('dbus-send', ['--session', '--print-reply', ...manager, ...call]);
  } catch {
    await openWithDesktop(dirname(path));
  }
}

interface Program {
  readonly appName: string;
  readonly execPath: string;
  readonly icon: string;
}

/** Makes the program the desktop's handler of a scheme. Resolves with whether the desktop took it. */
export async function registerSchemeHandler(scheme: string, { appName, execPath, icon }: Program): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const data = process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share');
  const file = `${appName.toLowerCase().replaceAll(' ', '-')}.desktop`;
  // The plainest of the programs that read this line don't know quotes.
  const isPlain = /^[\w/.+-]+$/.test(execPath);
  const program = isPlain ? execPath : `"${execPath.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=${program} %u`,
    `Icon=${icon}`,
    'StartupWMClass=kivo-rarezaz',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ];
  try {
    mkdirSync(join(data, 'applications'), { recursive: true });
    writeFileSync(join(data, 'applications', file), entry.join('\n'));
    await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]);
    return true;
  } catch {
    return false;
  }
}
