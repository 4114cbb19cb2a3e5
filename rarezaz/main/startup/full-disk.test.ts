import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';

const OWN_MOUNTS = ['--map-root-user', '--mount'];
const canMount = process.env.CI === 'true' || spawnSync('unshare', [...OWN_MOUNTS, 'true']).status === 0;

const program = `
  const { openServices } = await import('#rarezaz/main/startup/open-services.ts');
  const { RecordingShell } = await import('#test/fakes/shell/recording-shell.ts');
  const { appSpec } = await import('#test/support/data/platform-data.ts');
  const start = async () => (await openServices(new RecordingShell({ paths: { userData: os.tmpdir() } }))).context;
  const fillDisk = () =>
    fs.promises.appendFile(os.tmpdir() + '/filler', Buffer.alloc(10_000_000)).catch(error => console.log(error.code));

  const first = await start();
  const data = { collections: { items: { schema: { name: 'string' } } } };
  for (const id of ['a', 'b', 'c']) {
    await first.apps.installSpec({ spec: appSpec({ meta: { id, name: id }, data }), source: 'local' });
  }
  first.runtime.close();
  await fillDisk();
  const { apps, runtime } = await start();
  for (const id of ['a', 'b']) {
    await fillDisk();
    await apps.remove(id);
  }
  console.log((await apps.list()).map(app => app.id).join());
  runtime.close();
`;

test.skipIf(!canMount)('on a completely full disk, the host starts and apps can be removed', async () => {
  const disk = mkdtempSync(join(tmpdir(), 'kivo-full-disk-'));
  onTestFinished(() => rmSync(disk, { recursive: true }));
  const onSmallDisk = ['sh', '-c', 'mount -t tmpfs -o size=8m tmpfs "$0" && TMPDIR="$0" "$@"', disk];
  const node = [process.execPath, '--input-type=module', '-e', program];
  const output = await promisify(execFile)('unshare', [...OWN_MOUNTS, ...onSmallDisk, ...node]);
  expect(output).toEqual({ stdout: 'ENOSPC\nENOSPC\nENOSPC\nc\n', stderr: '' });
});
