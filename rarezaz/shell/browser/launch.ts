import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, readlinkSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { utf8Environment } from '../os/system.ts';

export interface BrowserProgram {
  readonly path: string;
  /** The folder in which the browser keeps what its pages store. */
  readonly profile: string;
  readonly isHeadless: boolean;
  /** Of dates and numbers in pages. The browser may know fewer languages than the desktop. */
  readonly language: string;
}

const quietly = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--no-pings',
  '--metrics-recording-only',
  // These two services have no switch: an address of this machine where nobody listens stands for them.
  '--gaia-url=http://127.0.0.1:9',
  '--component-updater=url-source=http://127.0.0.1:9/',
  '--disable-features=Translate,MediaRouter,OptimizationHints,NetworkTimeServiceQuerying',
];

function programArguments({ profile, isHeadless }: BrowserProgram): string[] {
  return [
    `--user-data-dir=${profile}`,
    '--class=kivo-rarezaz',
    // Without it a bar in every window warns of the other switches.
    '--test-type',
    ...quietly,
    ...(isHeadless ? ['--headless'] : []),
    // Where a desktop offers both ways, only this one lets a program place, hide and limit its windows.
    ...(!isHeadless && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    // The browser refuses to run its sandbox as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}

/** What can only be chosen before a profile is first used. */
const preferences = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  browser: { enable_spellchecking: false, custom_chrome_frame: false },
  translate: { enabled: false },
};

/**
 * A browser that a crash cut off leaves a lock with the machine's name. Under another name the next one would take it for
 * that of a second machine and never start. But only one host uses the profile, and that is this one.
 */
function clearForeignLock(profile: string): void {
  const lock = join(profile, 'SingletonLock');
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is none.
  }
}

/** Starts the browser without a window. It leaves by itself when this process is gone. */
export function launchBrowser(program: BrowserProgram): ChildProcess {
  clearForeignLock(program.profile);
  const file = join(program.profile, 'Default', 'Preferences');
  if (!existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, JSON.stringify(preferences));
  }
  return spawn(program.path, ['--remote-debugging-pipe', '--no-startup-window', ...programArguments(program)], {
    env: utf8Environment(),
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // In a process group of its own: Ctrl+C in a terminal is for the host, which then closes the windows in order.
    detached: true,
  });
}

export interface Place {
  readonly width: number;
  readonly height: number;
  readonly left?: number;
  readonly top?: number;
}

/**
 * Has the running browser open a window without an address bar, which only a second start of it can ask for. The size
 * given here is that window's alone; given at the first start it would be every window's.
 */
export function openAppWindow(program: BrowserProgram, url: string, { width, height, left, top }: Place): void {
  const position = left === undefined || top === undefined ? [] : [`--window-position=${left},${top}`];
  const args = [...programArguments(program), `--app=${url}`, `--window-size=${width},${height}`, ...position];
  const start = (): void => void spawn(program.path, args, { stdio: 'ignore' }).on('error', () => {});
  try {
    // A second start only hands its command line over at this socket. Doing so from here saves the time of that start.
    const running = connect(realpathSync(join(program.profile, 'SingletonSocket')));
    let isTaken = false;
    running.on('data', reply => {
      isTaken = String(reply) === 'ACK';
    });
    running.on('error', () => {}).on('close', () => isTaken || start());
    running.end(['START', process.cwd(), program.path, ...args].join('\0'));
  } catch {
    start();
  }
}
