import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, onTestFinished, vi } from 'vitest';
import type { InstallSpecInput } from '#rarezaz/main/apps/app-store.ts';
import { openServices } from '#rarezaz/main/startup/open-services.ts';
import type { RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';
import { type RecordingOptions, RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import type { RecordingWindow } from '#test/fakes/shell/recording-window.ts';
import { appSpec } from '../data/platform-data.ts';

/** The host's real services on a recording shell, in a temporary home folder, for the duration of the current test. */
export async function recordedHost(options: RecordingOptions = {}) {
  const home = mkdtempSync(join(tmpdir(), 'recorded-host-'));
  const shell = new RecordingShell({ paths: { home, appData: home, userData: join(home, 'host') }, ...options });
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const { context } = await openServices(shell);
  onTestFinished(async () => {
    await context.runtime.close();
    vi.restoreAllMocks();
    rmSync(home, { recursive: true, force: true });
  });

  async function install(id: string, meta: object = {}, assets?: InstallSpecInput['assets']): Promise<void> {
    const spec = appSpec({
      meta: { id, name: 'Notes', target: 'rarezaz', rarezaz: { singleInstance: false }, ...meta },
    });
    expect(await context.apps.installSpec({ spec, source: 'local', assets })).toMatchObject({ ok: true });
  }

  /** Opens another window of the app, installing it if necessary. */
  async function open(appId: string) {
    if (!(await context.apps.get(appId))) await install(appId);
    const window = (await context.windows.open(appId)) as RecordingWindow;
    return Object.assign(window, {
      /** Publishes a model as the window's page would, and lets the host's pending promises settle. */
      async apply(model: Partial<RarezazIntegrationModel>): Promise<void> {
        context.integration.apply(window.page, appId, { shortcuts: [], dockBadge: '', ...model });
        await setImmediate();
      },
      async closeNow(): Promise<void> {
        window.close();
        await setImmediate();
      },
      /** The command ids that the page has received. */
      commands: () =>
        window.page.received.flatMap(({ event, payload }) =>
          event === 'host:command' ? (payload as { commandId: string }).commandId : [],
        ),
    });
  }

  return { ...context, context, shell, home, warn, install, open };
}
