import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { OpenedApp } from '#rarezaz/shared/installed-app.ts';
import { LIST_APP } from '#test/documents/list-app.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

const APP = /^\/app\/list/;

let service: CloudService;
let host: RunningHost;
let launcher: Page;
beforeEach(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
  launcher = await host.window(/^\/$/);
  await launcher.evaluate(spec => window.kivoRarezaz?.invoke('apps.installSpec', { spec }), LIST_APP);
});
afterEach(async () => {
  await host.remove();
  await service.close();
});

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const sessionOf = (page: Page) => page.url().split('/s/')[1];

test("an app's sessions can be renamed, switched and deleted, including the open one", async () => {
  await launcher.evaluate(() => {
    location.hash = '/app/list';
  });
  const switcher = launcher.getByTitle('Sessions');
  const shows = (name: string) => expect.poll(() => switcher.textContent()).toContain(name);
  const rename = async (name: string) => {
    await launcher.getByRole('menuitem', { name: 'Rename' }).first().click();
    await launcher.getByRole('textbox', { name: 'Session name:' }).fill(` ${name} `);
    await launcher.keyboard.press('Enter');
    await shows(name);
  };
  const remove = async () => {
    await launcher.getByRole('menuitem', { name: 'Delete' }).first().click();
    await launcher.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  };

  await switcher.click();
  await rename('Winter');
  await launcher.getByRole('menuitem', { name: 'New session' }).click();
  await shows('Shopping list');
  await switcher.click();
  await rename('Spring');
  await remove();
  await shows('Winter');
  expect(sessionOf(launcher)).toBeUndefined();
  // The route doesn't change, so the host must create a new session.
  await switcher.click();
  await remove();
  await shows('Shopping list');
  await button(launcher, 'Back').press('Enter');
  await launcher.getByText('What would you like to build?').waitFor();
});

/** The stored state of the app's newest session. */
const savedState = () =>
  launcher.evaluate(async () => {
    const opened = await window.kivoRarezaz?.invoke('apps.open', { appId: 'list' });
    return JSON.stringify((opened as OpenedApp).initialState);
  });

test("an app's data and state survive killing the host", async () => {
  await launcher.getByRole('main').getByRole('button', { name: 'Shopping list' }).click();
  await button(launcher, 'Run').click();
  const app = await host.window(APP);
  await app.getByLabel('Name').fill('Bread');
  await button(app, 'Add').click();
  await app.getByText('Bread').waitFor();

  const firstSession = sessionOf(app);
  const oldView = await app.getByRole('main').elementHandle();
  await app.getByTitle('Sessions').click();
  await app.getByRole('menuitem', { name: 'New session' }).click();
  // The URL changes before the old session leaves the screen.
  await oldView?.waitForElementState('hidden');
  expect(sessionOf(app)).not.toBe(firstSession);
  await app.getByLabel('Name').fill('Half a na');
  const session = sessionOf(app);
  await expect.poll(savedState).toContain('"Half a na"');
  await host.kill();

  await host.start('kivo://open/list');
  const again = await host.window(APP);
  expect(sessionOf(again)).toBe(session);
  const name = again.getByLabel('Name');
  expect(await name.inputValue()).toBe('Half a na');

  // A reload and a graceful quit must flush the debounced save.
  await name.fill('Half a nam');
  await again.reload();
  expect(await name.inputValue()).toBe('Half a nam');
  await name.fill('Half a name');
  await host.quit();
  await host.start('kivo://open/list');
  const last = await host.window(APP);
  expect(await last.getByLabel('Name').inputValue()).toBe('Half a name');
  await last.getByText('Bread').waitFor();
});
