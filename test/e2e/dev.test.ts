import { spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { RunningHost } from '#test/support/host/running-host.ts';

test('under `npm run dev`, pages hear from the dev server what has changed', async () => {
  const host = new RunningHost();
  await host.startWith(env =>
    spawn(process.execPath, ['scripts/dev.ts'], { env, stdio: ['ignore', 'ignore', 'pipe'] }),
  );
  const launchpad = await host.window(/^\/$/);
  const connected = launchpad.waitForEvent('console', message => message.text().includes('connected.'));
  await launchpad.reload();
  expect((await connected).text()).toBe('[vite] connected.');
  await host.quit();
  await host.remove();
});
