import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { browserWith } from '#test/support/host/browser-with.ts';
import { headlessShell } from '#test/support/host/headless-shell.ts';

interface NetworkEvent {
  readonly type: number;
  readonly params?: { readonly url?: string; readonly host?: string };
}
interface NetworkLog {
  readonly constants: { readonly logEventTypes: Readonly<Record<string, number>> };
  readonly events: readonly NetworkEvent[];
}

test('the browser makes no network requests of its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browser-traffic-'));
  const log = join(folder, 'log.json');
  const browser = browserWith(`--log-net-log=${log}`, folder);
  const host = headlessShell({ 'index.html': '<input type="password"><p lang="fr">Bonjour le monde</p>' }, { browser });
  await host.shell.whenReady();
  const { page } = host.shell.createWindow({ title: 'Quiet', width: 400, height: 300 });
  // A control request to a closed port proves that the log records requests.
  await page.executeScript(`fetch('http://127.0.0.1:65000/asked').catch(() => {})`);
  await delay(3000);
  await host.close();

  const text = readFileSync(log, 'utf8');
  // On an overloaded machine the browser is killed before it has ended the log, which has one event on each line.
  const json = /\n\}\s*$/.test(text) ? text : `${text.slice(0, text.lastIndexOf('\n')).replace(/,$/, '')}]}`;
  const { constants, events } = JSON.parse(json) as NetworkLog;
  rmSync(folder, { recursive: true });
  const isA = (event: NetworkEvent, type: string): boolean => event.type === constants.logEventTypes[type];
  const requested = events.flatMap(event => (isA(event, 'URL_REQUEST_START_JOB') && event.params?.url) || []);
  const resolved = events.flatMap(event => (isA(event, 'HOST_RESOLVER_MANAGER_REQUEST') && event.params?.host) || []);
  expect(requested).toContain('http://127.0.0.1:65000/asked');
  const hosts = new Set([...requested, ...resolved].map(address => new URL(address).hostname));
  expect([...hosts]).toEqual(['127.0.0.1']);
});
