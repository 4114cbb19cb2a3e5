// The example apps in the real host: used as a person would, and checked for accessibility on every page.
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';
import { seriousAccessibilityFindings } from '../support/pages/accessibility.ts';
import { loadedLibraries } from '../support/pages/loaded-libraries.ts';

const EXAMPLES: AppSpec[] = globSync(join(import.meta.dirname, '../../examples/*.json')).map(file =>
  JSON.parse(readFileSync(file, 'utf8')),
);
const exampleOf = (id: string) => EXAMPLES.find(({ meta }) => meta.id === id) as AppSpec;

let service: CloudService;
let host: RunningHost;
beforeAll(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

describe.each(EXAMPLES)('$meta.name', ({ meta, ...spec }) => {
  // The tests below begin with an app that nobody has used.
  const id = `${meta.id}-pages`;
  let app: Page;
  beforeAll(async () => {
    app = await host.openApp({ ...spec, meta: { ...meta, id } });
  });
  afterAll(() => app.close());

  test.each(Object.keys(spec.pages))('has no serious accessibility finding on its page %s', async page => {
    const previous = await app.getByRole('main').elementHandle();
    await app.evaluate(showInNewSession, [id, page] as const);
    await previous?.waitForElementState('hidden');
    await app.getByRole('main').waitFor();
    await app.waitForLoadState('networkidle');
    expect(await seriousAccessibilityFindings(app)).toEqual([]);
    expect(await app.getByRole('heading', { level: 1 }).count()).toBe(1);
  });
});

/** Switches the app's window to a new session that starts on that page. */
async function showInNewSession([appId, page]: readonly [appId: string, page: string]): Promise<void> {
  const session = (await window.kivoRarezaz?.invoke('sessions.create', { appId })) as SessionSummary;
  await window.kivoRarezaz?.invoke('runtime.saveSessionState', { sessionId: session.id, state: { __page: page } });
  location.hash = `/app/${appId}/s/${session.id}`;
}

describe('the trip planner', () => {
  let app: Page;
  beforeAll(async () => {
    app = await host.openApp(exampleOf('trip-planner'));
  });
  const visit = (name: string) => app.getByRole('link', { name }).click();

  test('loads the map library only when it shows a map, and pins its places without a network', async () => {
    await app.getByRole('application', { name: 'Spending by day' }).waitFor();
    expect(await loadedLibraries(app)).toEqual(['chart']);
    expect(await seriousAccessibilityFindings(app)).toEqual([]);
    await visit('Places');
    await button(app, 'Óbidos').click();
    await app.locator('.leaflet-popup').getByText('Walk the town wall.').waitFor();
    expect(await loadedLibraries(app)).toEqual(['chart', 'map']);
    expect(await seriousAccessibilityFindings(app)).toEqual([]);
  });

  test('adds an expense in a modal, and the table and the chart follow', async () => {
    await visit('Expenses');
    await button(app, 'Add expense').click();
    await app.keyboard.type('Umbrella');
    await app.getByLabel('Amount (€)').fill('900');
    await app.getByLabel('Day').fill('2027-05-16');
    await app.getByLabel('Category').selectOption('Other');
    expect(await seriousAccessibilityFindings(app)).toEqual([]);
    await button(app, 'Save').click();
    await app.getByText('Page 1 of 2 · 13 rows').waitFor();
    expect(await app.getByRole('row').nth(1).textContent()).toContain('Umbrella');
    await visit('Overview');
    await app.getByText('The trip is over budget.').waitFor();
    await app.getByText('54%').waitFor();
  });

  test('switches its language at once, and keeps the choice after a restart', async () => {
    await app.getByLabel('Language').selectOption('ja');
    await app.getByRole('heading', { name: '概要' }).waitFor();
    await host.quit();
    await host.start('kivo://open/trip-planner');
    const reopened = await host.window(/^\/app\/trip-planner/);
    expect(await reopened.getByLabel('Language').inputValue()).toBe('ja');
  });
});
