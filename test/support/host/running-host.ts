import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { type Browser, chromium, type Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { browserProcesses } from './browser-processes.ts';
import { browserWith } from './browser-with.ts';

const ROOT = join(import.meta.dirname, '../../..');

/** The whole program as a child process, with headless windows that a test drives through Playwright. */
export class RunningHost {
  /** Survives restarts of the host. */
  readonly #folder = mkdtempSync(join(tmpdir(), 'running-host-'));
  readonly #env: NodeJS.ProcessEnv;
  readonly #program: string;
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  constructor(
    env: NodeJS.ProcessEnv = {},
    entry: 'rarezaz/main/index.ts' | 'demo-service/start.ts' = 'rarezaz/main/index.ts',
  ) {
    this.#program = join(ROOT, entry);
    this.#env = {
      ...process.env,
      // A CDP port for Playwright, besides the host's own pipe.
      KIVO_BROWSER: browserWith('--remote-debugging-port=0', this.#folder),
      KIVO_RAREZAZ_DATA_DIR: join(this.#folder, 'data'),
      ...env,
    };
  }

  start(...argv: readonly string[]): Promise<void> {
    return this.startWith(env =>
      spawn(process.execPath, [this.#program, ...argv], { env, stdio: ['ignore', 'ignore', 'inherit'] }),
    );
  }

  /** Like `start`, for a test that starts the host in its own way. */
  async startWith(launch: (env: NodeJS.ProcessEnv) => ChildProcess): Promise<void> {
    const portFile = join(this.#folder, 'data/shell/browser/DevToolsActivePort');
    rmSync(portFile, { force: true });
    this.#process = launch(this.#env);
    const port = await vi.waitFor(() => {
      const [port] = readFileSync(portFile, 'utf8').split('\n');
      if (!port) throw new Error('the browser has yet to write its port');
      return port;
    });
    this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  }

  /** Starts the program again while it runs. Resolves to that process's output once it has exited with 0. */
  async startSecond(...argv: readonly string[]): Promise<string> {
    return (await promisify(execFile)(process.execPath, [this.#program, ...argv], { env: this.#env })).stdout;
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

  /** Installs a document through the launchpad, and returns the app's own window. */
  async openApp<Spec extends { readonly meta: { readonly id: string } }>(spec: Spec): Promise<Page> {
    const launchpad = await this.window(/^\/$/);
    const invoke = (channel: 'apps.installSpec' | 'apps.openWindow', request: object) =>
      launchpad.evaluate(([channel, request]) => window.kivoRarezaz?.invoke(channel, request), [
        channel,
        request,
      ] as const);
    expect(await invoke('apps.installSpec', { spec })).toMatchObject({ ok: true });
    await invoke('apps.openWindow', { appId: spec.meta.id });
    return this.window(new RegExp(`^/app/${spec.meta.id}(/|$)`));
  }

  /** SIGKILL: no shutdown steps run. */
  kill = (): Promise<void> => this.#end('SIGKILL');

  /** SIGTERM: a graceful quit, as at logout. */
  quit = (): Promise<void> => this.#end('SIGTERM');

  get hasBrowser(): boolean {
    return browserProcesses(this.#folder).length > 0;
  }

  async remove(): Promise<void> {
    await this.kill();
    // A browser process that is still exiting would recreate the folder.
    await vi.waitFor(() => expect(browserProcesses(this.#folder)).toEqual([]));
    rmSync(this.#folder, { recursive: true, force: true });
  }

  async #end(signal: NodeJS.Signals): Promise<void> {
    const running = this.#process;
    this.#process = undefined;
    if (running?.exitCode === null && running.kill(signal)) await once(running, 'exit');
    // The connection may have died with the host.
    await this.#browser?.close().catch(() => {});
  }
}
