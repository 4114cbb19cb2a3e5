import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { type Browser, chromium, type Page } from 'playwright-core';
import { fieldAt } from '#base/records.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { browserProcesses } from './browser-processes.ts';
import { browserWith } from './browser-with.ts';

/** What `npm start` runs. Its sources would take twice as long to start. */
const PROGRAM = join(import.meta.dirname, '../../../dist/host/start.js');

/** The whole program as a child process, with headless windows that a test drives through Playwright. */
export class RunningHost {
  /** Survives restarts of the host. */
  readonly #folder = mkdtempSync(join(tmpdir(), 'running-host-'));
  readonly dataDir = join(this.#folder, 'data');
  /** Lines of the host's stderr that the test causes on purpose. All others are printed. */
  readonly expectedErrors: RegExp[] = [];
  readonly #env: NodeJS.ProcessEnv;
  #process: ChildProcess | undefined;
  #browser: Browser | undefined;

  constructor(env: NodeJS.ProcessEnv = {}) {
    this.#env = {
      ...process.env,
      // A CDP port for Playwright, besides the host's own pipe.
      KIVO_BROWSER: browserWith('--remote-debugging-port=0', this.#folder),
      KIVO_RAREZAZ_DATA_DIR: this.dataDir,
      ...env,
    };
  }

  start(...argv: readonly string[]): Promise<void> {
    return this.startWith(env =>
      spawn(process.execPath, [PROGRAM, ...argv], { env, stdio: ['ignore', 'ignore', 'pipe'] }),
    );
  }

  /** Like `start`, for a test that starts the host in its own way. */
  startWith(launch: (env: NodeJS.ProcessEnv) => ChildProcess | Promise<ChildProcess>): Promise<void> {
    return this.followStart(async () => {
      this.#process = await launch(this.#env);
      if (!this.#process.stderr) return;
      createInterface(this.#process.stderr).on('line', line => {
        if (!this.expectedErrors.some(pattern => pattern.test(line))) console.error(line);
      });
    });
  }

  /** Connects to the browser of the host that `trigger` starts or restarts. */
  async followStart(trigger: () => Promise<void>): Promise<void> {
    const portFile = join(this.dataDir, 'shell/browser/DevToolsActivePort');
    rmSync(portFile, { force: true });
    await trigger();
    const port = await retry(() => {
      const [port] = readFileSync(portFile, 'utf8').split('\n');
      if (!port) throw new Error('the browser has yet to write its port');
      return port;
    });
    this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  }

  /**
   * Starts the program again while it runs, from a configuration folder that leads to the same data. Resolves to that
   * process's output once it has exited with 0.
   */
  async startSecond(...argv: readonly string[]): Promise<string> {
    const config = mkdtempSync(join(this.#folder, 'config-'));
    mkdirSync(join(config, PRODUCT_NAME));
    symlinkSync(this.dataDir, join(config, PRODUCT_NAME, 'kivo-data'));
    const env = { ...this.#env, XDG_CONFIG_HOME: config, KIVO_RAREZAZ_DATA_DIR: undefined };
    return (await promisify(execFile)(process.execPath, [PROGRAM, ...argv], { env })).stdout;
  }

  /** The window that shows the route. Waits until there is one, and its root view listens to the host's events. */
  window(route: RegExp): Promise<Page> {
    // An app's window that was opened ahead has no route yet.
    const hasRoute = ({ hash, search }: URL) => hash !== '' || search === '';
    return this.#page(`${route}`, url => hasRoute(url) && route.test(url.hash.slice(1) || '/'));
  }

  updateWindow(): Promise<Page> {
    return this.#page('the update panel', ({ searchParams }) => searchParams.get('panel') === 'update');
  }

  #page(name: string, matches: (url: URL) => boolean): Promise<Page> {
    return retry(async () => {
      const pages = this.#browser?.contexts().flatMap(context => context.pages()) ?? [];
      const page = pages.find(page => page.url() !== 'about:blank' && matches(new URL(page.url())));
      if (!page) throw new Error(`no window shows ${name}, only ${pages.map(page => page.url())}`);
      // Polls in the page: each call from outside would also keep the browser and Playwright busy while the page loads.
      await page.waitForFunction(() => 'kivoWindow' in document.documentElement.dataset, undefined, { polling: 10 });
      if (!matches(new URL(page.url()))) throw new Error(`${name} is still loading`);
      page.setDefaultTimeout(60_000);
      return page;
    });
  }

  async signIn(token: string): Promise<void> {
    await this.#invoke('cloud.setToken', { token });
    // Only a page that has signed in by itself shows it at once.
    await (await this.window(/^\/$/)).reload();
  }

  /** Installs a document through the launchpad, and returns the app's own window. */
  async openApp<Spec extends { readonly meta: { readonly id: string } }>(spec: Spec): Promise<Page> {
    const reply = await this.#invoke('apps.installSpec', { spec });
    if (fieldAt(reply, 'ok') !== true) throw new Error(`the install failed: ${JSON.stringify(reply)}`);
    return this.openInstalledApp(spec.meta.id);
  }

  async openInstalledApp(appId: string): Promise<Page> {
    await this.#invoke('apps.openWindow', { appId });
    return this.window(new RegExp(`^/app/${appId}(/|$)`));
  }

  async #invoke(channel: 'apps.installSpec' | 'apps.openWindow' | 'cloud.setToken', request: object): Promise<unknown> {
    const launchpad = await this.window(/^\/$/);
    return launchpad.evaluate(([channel, request]) => window.kivoRarezaz?.invoke(channel, request), [
      channel,
      request,
    ] as const);
  }

  /** The PIDs of the host's browser. */
  browserProcesses = (): number[] => browserProcesses(this.#folder);

  /** SIGKILL: no shutdown steps run. */
  kill = (): Promise<void> => this.#end('SIGKILL');

  /** SIGTERM: a graceful quit, as at logout. */
  quit = (): Promise<void> => this.#end('SIGTERM');

  /** A host that loses its browser quits. This also ends a host that isn't the spawned process itself. */
  killBrowser(): void {
    const [pid] = this.browserProcesses();
    if (pid) process.kill(pid, 'SIGKILL');
  }

  get hasBrowser(): boolean {
    return browserProcesses(this.#folder).length > 0;
  }

  async remove(): Promise<void> {
    await this.kill();
    // A browser process that is still exiting would recreate the folder.
    await retry(() => {
      if (this.browserProcesses().length > 0) throw new Error('the browser is still running');
    });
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

/** Calls `attempt` until it stops throwing. Not `vi.waitFor`, because benchmarks run hosts outside Vitest. */
async function retry<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  for (const deadline = Date.now() + 60_000; ; await delay(10)) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > deadline) throw error;
    }
  }
}
