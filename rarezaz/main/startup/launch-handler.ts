import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import type { ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { installPackage } from '../apps/installer.ts';
import { inBackground } from '../background.ts';
import type { HostContext } from '../context.ts';
import type { Launchpad } from '../windows/launchpad.ts';
import { untilListening } from '../windows/page-events.ts';
import type { Receiver } from './launch-requests.ts';

/** Handles launch requests: opens deep links, installs package files and accepts sign-in tokens. */
export class LaunchHandler implements Receiver {
  readonly #context: HostContext;
  readonly #launchpad: Launchpad;

  constructor(context: HostContext, launchpad: Launchpad) {
    this.#context = context;
    this.#launchpad = launchpad;
  }

  route(route: string): void {
    const appId = appOf(route);
    if (appId === undefined) this.#launchpad.open(route);
    else inBackground('deep-link', this.openApp(appId));
  }

  /** Falls back to the launchpad if the app can't be opened. */
  async openApp(appId: string, when = ''): Promise<ShellWindow> {
    try {
      return await this.#context.windows.open(appId);
    } catch (error) {
      console.warn(`[deep-link] ${when}open failed, showing the launchpad:`, (error as Error).message);
      return this.#launchpad.open('/');
    }
  }

  file(path: string): void {
    inBackground('install', this.#install(path));
  }

  async #install(path: string): Promise<void> {
    const { telemetry, broadcast } = this.#context;
    const result = await installPackage(this.#context, path).catch(
      (error: Error): InstallResult => ({ ok: false, reason: 'error', message: error.message }),
    );
    telemetry.install('package', result);
    if (result.ok) {
      broadcast('apps:changed');
      this.route(`/app/${encodeURIComponent(result.app.id)}`);
    } else {
      // Only the launchpad displays install errors.
      await untilListening(this.#launchpad.open().page);
      broadcast('host:install-result', result);
    }
  }

  token(token: string): void {
    inBackground('deep-link', this.#signIn(token));
  }

  async #signIn(token: string): Promise<void> {
    const { cloud, telemetry, broadcast } = this.#context;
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
