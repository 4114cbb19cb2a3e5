// `npm run dev`: the host with its own data folder, hot-reloading pages and a demo service with scripted AI.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createServer } from 'vite';

const root = join(import.meta.dirname, '..');

const pages = await createServer({ configFile: join(root, 'vite.config.ts') });
await pages.listen();

const host = spawn(
  process.execPath,
  [...process.execArgv, join(root, 'demo-service/start.ts'), ...process.argv.slice(2)],
  {
    stdio: 'inherit',
    env: {
      KIVO_RAREZAZ_DATA_DIR: join(root, '.cache/dev'),
      ...process.env,
      KIVO_DEMO_SCRIPTED: '1',
      KIVO_RAREZAZ_DEV_SERVER: pages.resolvedUrls?.local[0],
    },
  },
);
// The terminal sends Ctrl+C to both; wait for the host's graceful shutdown.
process.on('SIGINT', () => {});
process.on('SIGTERM', () => host.kill('SIGTERM'));
host.on('exit', async code => {
  await pages.close();
  process.exit(code ?? 1);
});
