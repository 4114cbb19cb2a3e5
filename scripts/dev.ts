// `npm run dev`: the host with a folder of its own, signed in to a service of its own, on pages that follow every change.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createServer } from 'vite';
import { CloudService } from '#demo-service/cloud-service.ts';
import { INVOICE_BOOK } from '#test/documents/invoice-book.ts';
import { READING_LIST } from '#test/documents/reading-list.ts';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { installApps } from '#test/support/host/install-apps.ts';

const root = join(import.meta.dirname, '..');

process.env.KIVO_RAREZAZ_DATA_DIR ??= join(root, '.cache/dev');
const apps = [READING_LIST, INVOICE_BOOK];

const service = await CloudService.start();
const user = service.addUser('ada');
for (const app of [REPAIR_DESK, ...apps]) service.addApp(app, { owner: user, isPublished: true });
await installApps(apps);

const pages = await createServer({ configFile: join(root, 'vite.config.ts') });
await pages.listen();

// The runtime's flags are those that `npm start` gives to the host.
const program = [...process.execArgv, join(root, 'rarezaz/main/index.ts')];
const links = [`auth/${service.issueToken(user)}`, ...apps.map(({ meta }) => `open/${meta.id}`)];
const host = spawn(process.execPath, [...program, ...links.map(link => `kivo://${link}`), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, KIVO_CLOUD_URL: service.url, KIVO_RAREZAZ_DEV_SERVER: pages.resolvedUrls?.local[0] },
});
// The terminal's Ctrl+C reaches the host as well, which decides when it has closed in order.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => host.kill('SIGTERM'));
host.on('exit', async code => {
  await Promise.all([pages.close(), service.close()]);
  process.exit(code ?? 1);
});
