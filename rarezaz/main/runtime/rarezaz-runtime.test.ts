import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getControlPlane, getLocalControlPlane } from '#infra/control-plane/control-plane.ts';
import { db } from '#infra/db/db.ts';
import { users } from '#infra/db/schema.ts';
import { loadAppForViewer } from '#modules/apps/load.ts';
import { invokeOperation } from '#platform/operations/invoke.ts';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { addApp, addUser, appSpec } from '#test/support/data/platform-data.ts';
import { AppStore } from '../apps/app-store.ts';
import type { RarezazRuntime } from './rarezaz-runtime.ts';
import { bootRarezazRuntime } from './rarezaz-runtime.ts';

let folder: string;
let started: RarezazRuntime[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  started = [];
});
afterEach(async () => {
  vi.unstubAllEnvs();
  for (const runtime of started) await runtime.close();
  rmSync(folder, { recursive: true });
});

const dispatchPlatformOp = vi.fn(async () => ({ ok: true, value: 'from the service' }) as const);
const nameSessionText = vi.fn(async () => ({ outcome: 'skip' }) as const);

async function boot(): Promise<RarezazRuntime> {
  const shell = new RecordingShell({ paths: { userData: folder } });
  const runtime = await bootRarezazRuntime(shell, { dispatchPlatformOp, nameSessionText });
  started.push(runtime);
  return runtime;
}
const stop = () => started.pop()?.close();

test('an app’s operation runs in its own process and calls the platform and the service', async () => {
  const { viewer, dataDir, local } = await boot();
  expect(dataDir).toBe(join(folder, 'kivo-data'));
  expect(getControlPlane()).toBe(local.controlPlane);
  const body = `async ({ text }, ctx) => {
    const { ids } = await ctx.db.insert({ collection: 'notes', rows: [{ text }] });
    const [row] = await ctx.db.query({ collection: 'notes' });
    return [row._id === ids[0], row.text, await ctx.operations['platform.ai.generate']({ prompt: text }), ctx.viewer.isOwner];
  }`;
  const operations = { note: { description: 'Notes.', paramsSchema: { text: 'string' }, body } };
  await addApp('app', viewer.user.id, { spec: appSpec({ operations }) });
  const context = { tenantId: viewer.user.id, appId: 'app', viewer: { kind: 'user', id: viewer.user.id } } as const;
  expect(await invokeOperation('note', { text: 'hi' }, context)).toEqual([true, 'hi', 'from the service', true]);
  expect(dispatchPlatformOp).toHaveBeenCalledWith('platform.ai.generate', { prompt: 'hi' }, { appId: 'app' });
  await stop();
  expect(getLocalControlPlane()).toBeNull();
  expect(() => getControlPlane()).toThrow('no local control plane is installed');
});

test('the device user persists, and the environment can set the data directory', async () => {
  vi.stubEnv('KIVO_RAREZAZ_DATA_DIR', join(folder, 'a', 'b'));
  const first = await boot();
  const { id } = first.viewer.user;
  expect(first).toMatchObject({ firstRun: true, dataDir: join(folder, 'a', 'b') });
  expect(first.viewer).toEqual({
    kind: 'user',
    owner: { userId: id },
    user: {
      id: expect.stringMatching(/^device-[0-9a-f-]{36}$/),
      email: `${id}@device.localhost`,
      username: null,
      displayName: 'This device',
      avatarUrl: null,
      role: 'user',
      mustChangePassword: false,
      emailVerified: false,
      authVia: 'device',
    },
  });
  const file = readFileSync(join(first.dataDir, 'device.json'), 'utf8');
  expect(file).toBe(JSON.stringify({ deviceUserId: id, createdAt: JSON.parse(file).createdAt }, null, 2));
  await db.update(users).set({ displayName: 'Ada', username: 'ada' }).where(eq(users.id, id));
  await stop();
  const second = await boot();
  expect(second.firstRun).toBe(false);
  expect(second.viewer.user).toEqual({ ...first.viewer.user, displayName: 'Ada', username: 'ada' });
  await db.update(users).set({ displayName: null });
  await stop();
  expect((await boot()).viewer.user.displayName).toBe('This device');
});

test('without a usable device file, the database’s device user is taken again', async () => {
  const path = join(folder, 'kivo-data/device.json');
  const { id } = (await boot()).viewer.user;
  // Left by an older host that had lost the file.
  await addUser('device-0');
  await addApp('app', id);
  await stop();
  for (const content of [
    undefined,
    '',
    'null',
    '{"deviceUserId":7}',
    '{"deviceUserId":"device-',
    '{"deviceUserId":"x"}',
  ]) {
    if (content === undefined) rmSync(path);
    else writeFileSync(path, content);
    const { firstRun, viewer } = await boot();
    expect([firstRun, viewer.user.id, JSON.parse(readFileSync(path, 'utf8')).deviceUserId]).toEqual([false, id, id]);
    expect(await loadAppForViewer(viewer, 'app', { draft: true })).toMatchObject({ id: 'app' });
    await stop();
  }
});

test('a device file that can’t be written aborts startup', async () => {
  mkdirSync(join(folder, 'kivo-data/device.json'), { recursive: true });
  await expect(boot()).rejects.toThrow('EISDIR');
  expect(getLocalControlPlane()).toBeNull();
});

test('only the owner can read the database, records and files', async () => {
  const runtime = await boot();
  const assets = [{ name: 'logo', bytes: Buffer.from('x'), mimeType: 'image/png' }];
  await new AppStore(runtime).installSpec({ spec: appSpec(), source: 'local', assets });
  const names = ['.', ...readdirSync(runtime.dataDir, { recursive: true, encoding: 'utf8' })];
  expect(names).toEqual(
    expect.arrayContaining(['data.db-wal', 'device.json', 'installs/app.json', expect.stringMatching(/asset\/./)]),
  );
  expect(names.filter(name => statSync(join(runtime.dataDir, name)).mode & 0o077)).toEqual([]);
});
