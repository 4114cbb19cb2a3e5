import { readdirSync } from 'node:fs';
import { invokeOperation } from '#platform/operations/invoke.ts';
import { AppSessions } from '#rarezaz/main/apps/app-sessions.ts';
import { AppStore } from '#rarezaz/main/apps/app-store.ts';
import { openCloudClient } from '#rarezaz/main/cloud/cloud.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { addUser, appSpec, openPlatformData } from '../data/platform-data.ts';
import { deviceViewer } from '../data/viewers.ts';

export type InstallFixture = Awaited<ReturnType<typeof openInstallFixture>>;

/** A desktop app with the id "notes". */
export const notesSpec = (values: object = {}) =>
  appSpec({ meta: { id: 'notes', name: 'Notes', target: 'rarezaz' }, ...values });

/** An empty device that is signed in to a service of its own. */
export async function openInstallFixture() {
  const data = openPlatformData();
  const viewer = deviceViewer(await addUser('device'));
  const service = await CloudService.start();
  const shell = new RecordingShell();
  const cloud = openCloudClient(shell, service.url, service.issueToken());
  const apps = new AppStore({ dataDir: data.folder, viewer });
  const context = { tenantId: 'device', appId: 'notes', viewer: { kind: 'user', id: 'device' } } as const;
  return {
    data,
    service,
    shell,
    locale: 'en',
    cloud,
    apps,
    sessions: new AppSessions({ viewer }, apps),
    /** Calls `platform.db.<name>` on a collection of the app "notes", as the device user. */
    db: (name: string, params: object = {}) =>
      invokeOperation(`platform.db.${name}`, { collection: 'items', ...params }, context),
    /** Changes whenever a row or a file is written. */
    footprint: () => ({
      rows: data.sqlite.prepare('SELECT total_changes() AS n').get()?.n,
      files: readdirSync(data.folder, { recursive: true }),
    }),
    async close() {
      await service.close();
      data.close();
    },
  };
}
