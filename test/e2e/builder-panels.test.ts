import sharp from 'sharp';
import { expect, test } from 'vitest';
import { LIST_APP } from '#test/documents/list-app.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

test("the Builder screen follows what its panels change, up to the app's deletion", async ({ onTestFinished }) => {
  const service = await CloudService.start();
  const app = service.addApp(LIST_APP, { isPublished: true });
  const host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  onTestFinished(async () => {
    await host.remove();
    await service.close();
  });
  await host.start();
  await host.signIn(service.issueToken());
  const page = await host.window(/^\/$/);
  await page.getByRole('main').waitFor();
  await page.evaluate(appId => location.assign(`#/build/${appId}`), app.id);
  const titleBar = page.locator('.host-titlebar');
  const tab = (name: string) => titleBar.getByRole('tab', { name });
  const click = (name: string, within = page.locator('body')) =>
    within.getByRole('button', { name, exact: true }).click();

  await tab('Settings').click();
  await page.getByLabel('App name').fill('Bookshelf');
  await click('Save', page.getByRole('region', { name: 'Basic info' }));
  await titleBar.getByText('Bookshelf').waitFor();

  // The multipart body must cross the bridge intact, and the content security policy must allow the icon's URL.
  const buffer = await sharp({ create: { width: 7, height: 7, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  await page.locator('input[type=file]').setInputFiles({ name: 'icon.png', mimeType: 'image/png', buffer });
  await expect.poll(() => titleBar.locator('img').evaluate((icon: HTMLImageElement) => icon.naturalWidth)).toBe(7);

  await click('Jade');
  await click('Save', page.getByRole('region', { name: 'Runtime appearance' }));
  await tab('Versions v2').click();
  await click('Publish this');
  await click('Publish this', page.getByRole('alertdialog'));
  await page.getByText('Published · v2').waitFor();
  await click('Roll back to this version');
  await click('Roll back to this version', page.getByRole('alertdialog'));
  await page
    .getByRole('listitem')
    .filter({ hasText: /^v3RollbackCurrent/ })
    .waitFor();

  await tab('Settings').click();
  await page.getByRole('button', { name: 'Platform default', pressed: true }).waitFor();
  await click('Delete app');
  await page.keyboard.type('DELETE\n');
  await page.getByRole('heading', { name: 'What would you like to build?' }).waitFor();
  expect([service.apps.size, await page.evaluate(() => window.kivoRarezaz?.invoke('apps.list'))]).toEqual([0, []]);
});
