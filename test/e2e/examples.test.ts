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

const EXAMPLES: AppSpec[] = globSync(join(import.meta.dirname, '../../examples/*.json')).map(file =>
  JSON.parse(readFileSync(file, 'utf8')),
);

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

/** Opens an example with its first rows, unless an earlier test has used it under the same name. */
function open(id: string, as = id): Promise<Page> {
  const example = EXAMPLES.find(({ meta }) => meta.id === id) as AppSpec;
  return host.openApp({ ...example, meta: { ...example.meta, id: as } });
}

test('the invoice book shows who is late, and invoices follow a customer’s new name', async () => {
  const app = await open('invoice-book');
  const cards = app.locator('.kivo-card');
  await app.getByPlaceholder('Search invoices').fill('marlene');
  await expect.poll(() => cards.count()).toBe(1);
  await button(app, 'New invoice').click();
  await app.getByLabel('Customer').selectOption('Studio Arai');
  await app.getByLabel('Hours').fill('0.125');
  await app.getByLabel('Rate').fill('100');
  await app.getByText('€12.50').waitFor();
  await app.getByLabel('Hours').fill('0.25');
  await app.getByLabel('Rate').fill('16.90');
  await app.getByText('€4.23').waitFor();
  await button(app, 'Issue invoice').click();
  await app.getByText('#104').first().waitFor();
  const late = expect.stringContaining('Overdue since');
  await expect.poll(() => cards.allTextContents()).toEqual([late, late, expect.stringMatching(/#104.*€4\.23Due/)]);

  await button(app, 'New invoice').click();
  expect(await app.getByLabel('Customer').inputValue()).toBe('');
  await button(app, 'Back').click();
  await button(app, 'Customers').click();
  await cards.filter({ hasText: 'Studio Arai' }).getByRole('button', { name: 'Edit' }).click();
  await app.getByLabel('Name').fill('Arai & Mori');
  await button(app, 'Save').click();
  await cards.filter({ hasText: 'Arai & Mori' }).getByText('€4.23').waitFor();
});

test.each([
  ['invoice-book', '#102', 'Edit', 'For what'],
  ['reading-list', 'Middlemarch', 'Open', 'Notes'],
])('%s keeps its place in the list while an entry is edited', async (id, entry, edit, field) => {
  const app = await open(id, `${id}-edited`);
  await app.setViewportSize({ width: 480, height: 400 });
  const card = app.locator('.kivo-card', { hasText: entry });
  await card.evaluate(element => element.scrollIntoView());
  const before = await card.boundingBox();
  await card.getByRole('button', { name: edit }).click();
  await app.getByLabel(field).fill('Changed');
  const besideTheDialog = [5, 200] as const;
  await app.mouse.click(...besideTheDialog);
  await button(app, 'Save').click();
  await card.getByText('Changed').waitFor();
  await app.getByRole('dialog').waitFor({ state: 'detached' });
  expect((await card.boundingBox())?.y).toBe(before?.y);
});

test('the reading list finishes a book in one click, and counts all its pages', async () => {
  const app = await open('reading-list');
  await app.locator('.kivo-card', { hasText: 'Middlemarch' }).getByRole('button', { name: 'Finished' }).click();
  await app.getByText('1,152').waitFor();
  await app.getByText('Finished', { exact: true }).nth(1).click();
  await app.locator('.kivo-card', { hasText: 'Invisible Cities' }).getByText('★ 5').waitFor();
  await app.getByPlaceholder('Search this shelf').fill('eliot');
  const titles = () => app.locator('.kivo-card-title').allTextContents();
  await expect.poll(titles).toEqual(['Middlemarch']);
  await button(app, 'Add a book').click();
  await app.getByLabel('Title').fill('Solaris');
  await button(app, 'Put on the shelf').click();
  await expect.poll(titles).toContain('Solaris');
});

test('the trip planner keeps a half-typed expense, speaks one language, and starts anew', async () => {
  const app = await open('trip-planner');
  await app.getByRole('link', { name: 'Expenses' }).click();
  // A new expense starts with the day of the last one.
  await app.getByRole('row', { name: /^2027/ }).first().waitFor();
  await button(app, 'Add expense').click();
  await app.getByRole('dialog').locator(':focus').waitFor();
  await app.keyboard.type('Umbrella');
  await app.keyboard.press('Escape');
  await app.getByRole('dialog').waitFor({ state: 'detached' });
  await app.getByRole('row', { name: 'River cruise' }).click();
  await app.getByRole('dialog').waitFor();
  await app.keyboard.press('Escape');
  await button(app, 'Add expense').click();
  await app.getByLabel('Amount (€)').fill('900');
  expect(await seriousAccessibilityFindings(app)).toEqual([]);
  await button(app, 'Save').click();
  await app.getByRole('row', { name: '2027-05-15, Umbrella, Food, 900' }).waitFor();

  await app.getByRole('link', { name: 'Overview' }).click();
  await app.getByText('The trip is over budget.').waitFor();
  await app.getByLabel('Budget (€)').fill('');
  await app.getByText('Left').waitFor({ state: 'detached' });
  await app.getByLabel('Language').selectOption('ja');
  await app.getByText('食事').waitFor();
  await button(app, '新しい旅…').click();
  await button(app, 'すべて削除').click();
  await app.getByRole('link', { name: '行き先 0' }).waitFor();
  await app.getByRole('link', { name: '支出 0' }).waitFor();
});

test('the trip planner saves a day and a coordinate that were cleared', async () => {
  const app = await open('trip-planner', 'trip-planner-cleared');
  await app.getByRole('link', { name: 'Places' }).click();
  const place = app.getByRole('row', { name: 'Pena Palace' });
  await place.click();
  for (const field of ['Day', 'Latitude']) await app.getByLabel(field).fill('');
  await button(app, 'Save').click();
  await app.getByRole('row', { name: /^2027-05-12/ }).waitFor({ state: 'detached' });
  await place.click();
  expect(await app.getByLabel('Latitude').inputValue()).toBe('');
});

test('Notes starts a note in its title, lists it below the pinned ones, and asks before deleting it', async () => {
  const app = await open('notes');
  const titles = () => app.locator('.kivo-pane').first().getByRole('option').allTextContents();
  await app.getByRole('option', { name: 'Lentil soup' }).click();
  await app.keyboard.press('Control+n');
  const dialog = app.getByRole('dialog');
  await dialog.getByLabel('Title').and(app.locator(':focus')).waitFor();
  await app.keyboard.type('Tea list');
  await app.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  expect(await titles()).toHaveLength(2);
  await app.keyboard.press('Control+n');
  await button(app, 'Save').click();
  await expect.poll(titles).toEqual(['Kick-off with Studio Arai', 'Tea list', 'Lentil soup']);
  expect(await app.getByRole('textbox', { name: 'Title' }).inputValue()).toBe('Tea list');

  await app.getByLabel('Folder').selectOption('Trash');
  await button(app, 'Delete for good…').click();
  await button(app, 'Delete for good').click();
  await app.getByRole('heading', { name: 'Welcome to Notes' }).waitFor();
  await expect.poll(titles).toEqual(['Kick-off with Studio Arai', 'Lentil soup']);
});
