import { execFile, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';

const OWN_MOUNTS = ['--map-root-user', '--mount'];
const canMount = process.env.CI === 'true' || spawnSync('unshare', [...OWN_MOUNTS, 'true']).status === 0;

const program = `
  const { addUser, appSpec, openPlatformData } = await import('#test/support/data/platform-data.ts');
  const { deviceViewer } = await import('#test/support/data/viewers.ts');
  const { AppStore } = await import('#rarezaz/main/apps/apps.ts');
  const { folder } = openPlatformData(os.tmpdir() + '/data.db');
  const apps = new AppStore({ dataDir: folder, viewer: deviceViewer(await addUser('ada')) });
  const data = { collections: { items: { schema: { name: 'string' } } } };
  for (const id of ['a', 'b', 'c']) await apps.installSpec({ spec: appSpec({ meta: { id, name: id }, data }), source: 'local' });
  for (const id of ['a', 'b']) {
    await fs.promises.appendFile(folder + '/filler', Buffer.alloc(10_000_000)).catch(error => console.log(error.code));
    await apps.remove(id);
  }
  console.log((await apps.list()).map(app => app.id).join());
`;

test.skipIf(!canMount)('apps can be removed from a completely full disk', async () => {
  const disk = mkdtempSync(join(tmpdir(), 'kivo-full-disk-'));
  onTestFinished(() => rmSync(disk, { recursive: true }));
  const onSmallDisk = ['sh', '-c', 'mount -t tmpfs -o size=8m tmpfs "$0" && TMPDIR="$0" "$@"', disk];
  const node = [process.execPath, '--input-type=module', '-e', program];
  const output = await promisify(execFile)('unshare', [...OWN_MOUNTS, ...onSmallDisk, ...node]);
  expect(output).toEqual({ stdout: 'ENOSPC\nENOSPC\nc\n', stderr: '' });
});
