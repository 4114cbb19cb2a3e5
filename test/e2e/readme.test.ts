/*
 * Runs the documents that the project publishes as examples, so that the instructions can't drift
 * from what the host does. The first test cuts a document out of the README, saves it in a copy of
 * the project and installs it from the launchpad by hand. The second opens the reference's
 * document directly and goes through its form, file upload, search and keyboard shortcut.
 */
import { spawn } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { EXAMPLE_DOCUMENT } from '../../scripts/reference-example.ts';
import { RunningHost } from '../support/host/running-host.ts';

const ROOT = join(import.meta.dirname, '../..');
const README = readFileSync(join(ROOT, 'README.md'), 'utf8');

test("the README's app document installs and works as the README says", async () => {
  // A copy of the project, so that the developer's own apps stay out of the test.
  const copy = mkdtempSync(join(tmpdir(), 'project-'));
  // `dist` is copied below instead of linked, because Node resolves a linked entry point to its
  // real path, and the host would then run from the original project.
  for (const name of readdirSync(ROOT))
    if (!/^(dist|my-apps)$/.test(name)) symlinkSync(join(ROOT, name), join(copy, name));
  cpSync(join(ROOT, 'dist'), join(copy, 'dist'), { recursive: true });
  // Takes the first file name in backquotes after "Save this as" and the next JSON block. The `s`
  // flag lets the gap and the block span lines.
  const [, file = '', document = ''] = /Save this as `(.*?)`.*?```json\n(.*?)```/s.exec(README) ?? [];
  // Not recursive, so it throws if the folder exists. That also stops the test when the README has
  // no match: the empty name leads to the temporary folder itself.
  mkdirSync(dirname(join(copy, file)));
  writeFileSync(join(copy, file), document);
  const host = new RunningHost({ KIVO_CLOUD_URL: '', KIVO_EXAMPLES_DIR: undefined });
  onTestFinished(async () => {
    await host.remove();
    rmSync(copy, { recursive: true });
  });

  await host.startWith(env =>
    spawn(process.execPath, [join(copy, 'dist/host/start.js')], { env, stdio: ['ignore', 'ignore', 'pipe'] }),
  );
  const launchpad = await host.window(/^\/$/);
  await launchpad.getByRole('listitem').getByRole('button', { name: 'Shopping list' }).click();
  await launchpad.getByRole('button', { name: 'Install', exact: true }).click();
  // A click so soon after the last one here would be dropped as half of a double click.
  await launchpad.getByRole('button', { name: 'Run', exact: true }).press('Enter');

  const app = await host.window(/^\/app\/shopping/);
  // Waiting for the count, 1 after Milk and 2 after Bread, ensures that one item is stored before
  // the form is filled again.
  for (const [index, item] of ['Milk', 'Bread'].entries()) {
    await app.getByRole('textbox', { name: 'Item' }).fill(item);
    await app.getByRole('button', { name: 'Add', exact: true }).click();
    await app.getByText(`To buy: ${index + 1}`).waitFor();
  }
  await app.getByRole('row', { name: 'Milk' }).getByRole('button', { name: 'Bought' }).click();
  await app.getByText('To buy: 1').waitFor();
  expect(await app.locator('tbody tr').allTextContents()).toEqual([expect.stringContaining('Bread')]);
});

test("the reference's app document runs", async () => {
  const host = new RunningHost({ KIVO_CLOUD_URL: 'demo' });
  onTestFinished(() => host.remove());
  await host.start();
  const app = await host.openApp(EXAMPLE_DOCUMENT);
  await app.getByRole('heading', { name: 'Some are thirsty' }).waitFor();

  await app.getByRole('textbox', { name: 'New plant' }).fill('Rose');
  // Starts listening before the click, since the event could otherwise pass unseen. It is awaited
  // only after the click that causes it.
  const chooser = app.waitForEvent('filechooser');
  await app.getByRole('button', { name: 'Choose file' }).click();
  await (await chooser).setFiles(join(import.meta.dirname, '../../docs/notes.png'));
  await app.getByText('notes.png').waitFor();
  await app.getByRole('button', { name: 'Add', exact: true }).click();
  // The capitals check that the search ignores case.
  await app.getByRole('textbox', { name: 'Search' }).fill('ROS');
  const picture = app.getByRole('img', { name: 'Rose' });
  // An image has a natural width of 0 until it has loaded, so this proves that the stored file can
  // be read back and decoded.
  await expect.poll(() => picture.evaluate(image => (image as HTMLImageElement).naturalWidth)).toBeGreaterThan(0);

  // It waters the plants that the page knows to be thirsty, and may not have heard of the new one yet.
  const heading = app.getByRole('heading', { level: 2 });
  const waterAll = async () => {
    await app.keyboard.press('Control+Shift+W');
    return heading.textContent();
  };
  // Every poll presses the shortcut again, so a plant that one round missed is watered by a later
  // one.
  await expect.poll(waterAll).toBe('All is well');
});
