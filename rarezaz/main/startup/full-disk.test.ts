import { expect, test } from 'vitest';
import { canMount, runOnSmallDisk } from '#test/support/small-disk.ts';

const setUp = `
  const { openServices } = await import('#rarezaz/main/startup/open-services.ts');
  const { getSessionState } = await import('#modules/apps/sessions/session-state.ts');
  const { runtimeHandlers } = await import('#rarezaz/main/ipc/runtime-handlers.ts');
  const { RecordingShell } = await import('#test/fakes/shell/recording-shell.ts');
  const { appSpec } = await import('#test/support/data/platform-data.ts');
  const start = async () => (await openServices(new RecordingShell({ paths: { userData: os.tmpdir() } }))).context;
  const fillDisk = () =>
    fs.promises.appendFile(os.tmpdir() + '/filler', Buffer.alloc(20_000_000)).catch(error => console.log(error.code));

  const first = await start();
  const data = { collections: { items: { schema: { name: 'string' } } } };
  for (const id of ['a', 'b', 'c']) {
    await first.apps.installSpec({ spec: appSpec({ meta: { id, name: id }, data }), source: 'local' });
  }
  const insert = size => {
    const params = { collection: 'items', rows: [{ text: 'x'.repeat(size) }] };
    return first.runtimeApi.runOperation({ appId: 'a', operation: 'platform.db.insert', params });
  };
`;

const program = `${setUp}
  const free = () => {
    const { bavail, bsize } = fs.statfsSync(os.tmpdir());
    return bavail * bsize;
  };
  const before = free();
  await insert(20_000_000).catch(error => console.log(error.code, before - free() < 1_000_000));
  // Overwriting this takes more than the reserve.
  const { id: large } = await first.sessions.createSession('a');
  await first.runtimeApi.saveSessionState(large, { text: 'x'.repeat(4_000_000) });
  await first.runtime.close();
  await fillDisk();
  for (let time = 0; time < 5; time++) await (await start()).runtime.close();
  console.log(fs.statSync(os.tmpdir() + '/kivo-data/reserve').size);
  const context = await start();
  const { apps, runtime, sessions } = context;

  const { id: sessionId } = await sessions.createSession('c');
  await fillDisk();
  const save = { sessionId, state: { text: 'x'.repeat(100_000) } };
  const { 'runtime.saveSessionState': saveState } = runtimeHandlers(context);
  await saveState(save).catch(error => console.log(error.code));
  await saveState({ ...save, isLast: true });
  console.log((await getSessionState(runtime.viewer.user.id, sessionId)).text.length);

  for (const id of ['a', 'b']) {
    await fillDisk();
    await apps.remove(id);
  }
  console.log((await apps.list()).map(app => app.id).join());
  await runtime.close();
`;

test.skipIf(!canMount)('on a completely full disk, the host starts, keeps unsaved work and removes apps', async () => {
  expect(await runOnSmallDisk(16, program)).toEqual({
    stdout: 'disk_full true\nENOSPC\n2000000\nENOSPC\ndisk_full\n100000\nENOSPC\nENOSPC\nc\n',
    stderr: '',
  });
});

const programWithLargeLog = `${setUp}
  await insert(9_000_000);
  await insert(9_000_000).catch(error => console.log(error.code));
  await first.apps.remove('a');
  console.log((await first.apps.list()).map(app => app.id).join());
  await first.runtime.close();
`;

test.skipIf(!canMount)('an app can be removed when the database has no space for its log', async () => {
  const { stdout } = await runOnSmallDisk(16, programWithLargeLog);
  expect(stdout).toBe('disk_full\nc,b\n');
});
