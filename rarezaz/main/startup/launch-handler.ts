import type { ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';
import type { HostContext } from '../context.ts';
import { installPackageFile } from '../install-package-file.ts';
import type { Receiver } from './launch-requests.ts';

/** Handles launch requests: opens deep links, installs package files and accepts sign-in tokens. */
export class LaunchHandler implements Receiver {
  readonly #context: HostContext;

  constructor(context: HostContext) {
    this.#context = context;
  }

  route(route: string): void {
    const appId = appOf(route);
    if (appId === undefined) this.#context.launchpad.open(route);
    else inBackground('deep-link', this.openApp(appId));
  }

  /** Falls back to the launchpad if the app can't be opened. */
  async openApp(appId: string, when = ''): Promise<ShellWindow> {
    try {
      return await this.#context.windows.open(appId);
    } catch (error) {
      console.warn(`[deep-link] ${when}open failed, showing the launchpad:`, (error as Error).message);
      return this.#context.launchpad.open('/');
    }
  }

  file(path: string): void {
    inBackground('install', this.#install(path));
  }

  async #install(path: string): Promise<void> {
    // The service recognizes the user's own packages by the token.
    await this.#context.cloud.tokenLoaded;
    const app = await installPackageFile(this.#context, path);
    if (app) this.route(`/app/${encodeURIComponent(app.id)}`);
  }

  token(token: string): void {
    inBackground('deep-link', this.#signIn(token));
  }

  async #signIn(token: string): Promise<void> {
    const { cloud, telemetry, broadcast } = this.#context;
    // Until then the host only looks signed out, and any link could replace the stored token.
    await cloud.tokenLoaded;
    if (!cloud.acceptsSignInLink) {
      console.warn('[deep-link] auth link ignored: already signed in, and no sign-in was started on this device');
      return;
    }
    try {
      broadcast('cloud:changed', await cloud.setToken(token));
      telemetry.track('Account.connected');
    } catch (error) {
      console.warn('[deep-link] auth token rejected:', (error as Error).message);
    }
  }
}

/** Returns the app id of an "/app/:id" route, otherwise undefined. */
export function appOf(route: string | undefined): string | undefined {
  const [, appId] = /^\/app\/([^/]+)$/.exec(route ?? '') ?? [];
  return appId && decodeURIComponent(appId);
}
