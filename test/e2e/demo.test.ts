// What `npm start` runs: the host with its demo service, from a first start to the removal of an app.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import type { CloudStatus } from '#rarezaz/shared/cloud.ts';
import { LIST_APP } from '#test/documents/list-app.ts';
import { RunningHost } from '../support/host/running-host.ts';
import { seriousAccessibilityFindings } from '../support/pages/accessibility.ts';

const examples = mkdtempSync(join(tmpdir(), 'examples-'));
/** Holds a stand-in for the program that shows message boxes. It chooses the last button. */
const dialogs = mkdtempSync(join(tmpdir(), 'dialogs-'));
const choose = `printf '%s\\n' "$@" | sed -n 's/^--extra-button=//p' | tail -n 1`;
writeFileSync(join(dialogs, 'zenity'), `#!/bin/sh\n${choose}\nexit 1\n`, { mode: 0o755 });
const host = new RunningHost({
  KIVO_CLOUD_URL: '',
  KIVO_EXAMPLES_DIR: examples,
  PATH: `${dialogs}:${process.env.PATH}`,
});
afterAll(async () => {
  await host.remove();
  for (const folder of [examples, dialogs]) rmSync(folder, { recursive: true });
});

const APP = /^\/app\/list/;
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/** By keyboard: a click so soon after the one on "Install" or "Update" would be dropped as half of a double click. */
const run = (launchpad: Page) => button(launchpad, 'Run').press('Enter');

/** Starts the host and opens the example's row in the launchpad. */
async function start(): Promise<Page> {
  await host.start();
  return openRow();
}

async function openRow(): Promise<Page> {
  const launchpad = await host.window(/^\/$/);
  await launchpad.getByRole('listitem').getByRole('button', { name: 'Shopping list' }).click();
  return launchpad;
}

/** Edits the example: its page gets an image from the asset folder, with this alt text. */
function writeExample(alt: string): void {
  const { home } = LIST_APP.pages;
  const children = [...home.children, { type: 'Image', asset: 'logo.svg', alt }];
  writeFileSync(join(examples, 'list.json'), JSON.stringify({ ...LIST_APP, pages: { home: { ...home, children } } }));
  mkdirSync(join(examples, 'list'), { recursive: true });
  writeFileSync(join(examples, 'list/logo.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>');
}

test('an example is installed, used, edited, updated and removed', async () => {
  writeExample('First edition');
  let launchpad = await start();
  await button(launchpad, 'Install').click();
  await run(launchpad);
  let app = await host.window(APP);
  await app.getByText('Milk').waitFor();
  await app.getByLabel('Name').fill('Bread');
  await button(app, 'Add').click();
  await app.getByText('Bread').waitFor();
  await button(launchpad, 'Switch to window').waitFor();
  expect(await seriousAccessibilityFindings(launchpad)).toEqual([]);

  const { baseUrl } = (await launchpad.evaluate(() => window.kivoRarezaz?.invoke('cloud.status'))) as CloudStatus;
  const packageFile = join(examples, 'first edition.kivoapp');
  writeFileSync(packageFile, await (await fetch(`${baseUrl}/api/rarezaz/apps/list/package`)).bytes());
  await host.quit();
  await expect(fetch(baseUrl)).rejects.toThrow();

  writeExample('Second edition');
  launchpad = await start();
  await button(launchpad, 'Update').click();
  await launchpad.getByText('Up to date with the cloud').waitFor();
  await run(launchpad);
  app = await host.window(APP);
  await app.getByText('Bread').waitFor();
  const image = app.getByAltText('Second edition');
  await image.scrollIntoViewIfNeeded();
  await expect.poll(() => image.evaluate((element: HTMLImageElement) => element.naturalWidth)).toBe(7);

  // Started again while it runs, the host opens a closed launchpad, and offers later edits too.
  await launchpad.close();
  writeExample('Third edition');
  expect(await host.startSecond()).toBe('Kivo Rarezaz is already running.\n');
  launchpad = await openRow();
  await button(launchpad, 'Update').click();
  await launchpad.getByText('Up to date with the cloud').waitFor();

  await button(launchpad, 'More').click();
  await launchpad.getByRole('menuitem', { name: 'Remove', exact: true }).click();
  await launchpad.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click();
  await launchpad.getByText('Cloud only').waitFor();
  await expect.poll(() => app.isClosed()).toBe(true);

  // A file manager opens the package of the previous run, and the user agrees to install it.
  await host.startSecond(pathToFileURL(packageFile).href);
  app = await host.window(APP);
  await app.getByAltText('First edition').waitFor();
  await app.getByText('Milk').waitFor();
  expect(await app.getByText('Bread').count()).toBe(0);
});
