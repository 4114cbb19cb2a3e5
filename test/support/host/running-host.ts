import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { browserProcesses } from './browser-processes.ts';
import { browserWith } from './browser-with.ts';

const PROGRAM = join(import.meta.dirname, '../../../rarezaz/main/index.ts');

/** The whole program as a process of its own, with invisible windows that a test can look into and operate. */
export class RunningHost {
  /** Outlives the process, as on a person's machine. */
  readonly #folder = mkdtempSync(join(tmpdir(), 'running-host-'));
  readonly #env: NodeJS.ProcessEnv;
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  constructor(env: NodeJS.ProcessEnv = {}) {
    this.#env = {
      ...process.env,
      // A second way into the browser, beside the host's own.
      KIVO_BROWSER: browserWith('--remote-debugging-port=0', this.#folder),
      KIVO_RAREZAZ_DATA_DIR: join(this.#folder, 'data'),
      ...env,
    };
  }

  async start(...argv: readonly string[]): Promise<void> {
    const portFile = join(this.#folder, 'data/shell/browser/DevToolsActivePort');
    rmSync(portFile, { force: true });
    this.#process = spawn(process.execPath, [PROGRAM, ...argv], {
      env: this.#env,
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    const port = await vi.waitFor(() => {
      const [port] = readFileSync(portFile, 'utf8').split('\n');
      if (!port) throw new Error('the browser has yet to write its port');
      return port;
    });
    this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  }

  /** The window that shows the route. Waits until there is one. */
  window(route: RegExp): Promise<Page> {
    return vi.waitFor(() => {
      const pages = this.#browser?.contexts().flatMap(context => context.pages()) ?? [];
      const page = pages.find(page => route.test(new URL(page.url()).hash.slice(1) || '/'));
      if (!page) throw new Error(`no window shows ${route}, only ${pages.map(page => page.url())}`);
      page.setDefaultTimeout(60_000);
      return page;
    });
  }

  /** Ends the host without giving it time for anything, as a power cut would. */
  kill = (): Promise<void> => this.#end('SIGKILL');

  /** Ends the host in order, as logging out of the desktop does. */
  quit = (): Promise<void> => this.#end('SIGTERM');

  async remove(): Promise<void> {
    await this.kill();
    // What is left of the browser would make the folder anew.
    await vi.waitFor(() => expect(browserProcesses(this.#folder)).toEqual([]));
    rmSync(this.#folder, { recursive: true, force: true });
  }

  async #end(signal: NodeJS.Signals): Promise<void> {
    const running = this.#process;
    this.#process = undefined;
    if (running?.exitCode === null && running.kill(signal)) await once(running, 'exit');
    await this.#browser?.close().catch(() => {});
  }
}
