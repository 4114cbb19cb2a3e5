/*
 * Signs in at a chosen moment of the page's start, and checks that the page ends up signed in. The
 * first load proves that the button shows while signed out; the reload then runs into the route
 * below, which sets the token before it lets the texts through.
 */
import { expect, test } from 'vitest';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

test('a sign-in that completes while the page is loading its screens is not lost', async ({ onTestFinished }) => {
  const service = await CloudService.start();
  const host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  // Registered before the start, so that a host that fails to start is cleaned up as well.
  onTestFinished(async () => {
    await host.remove();
    await service.close();
  });
  await host.start();
  const page = await host.window(/^\/$/);
  const signIn = page.getByRole('banner').getByRole('button', { name: 'Sign in', exact: true });
  await signIn.waitFor();

  // The page requests its texts after it has asked the host, and can't render without them.
  await page.route(/\/en-[\w-]+\.js$/, async route => {
    await page.evaluate(token => window.kivoRarezaz?.invoke('cloud.setToken', { token }), service.issueToken());
    await route.fallback();
  });
  await page.reload();
  await page.getByRole('main').waitFor();
  // `count` doesn't wait, so the main area has to be there first, or a blank page would pass.
  expect(await signIn.count()).toBe(0);
});
