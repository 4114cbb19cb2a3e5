import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chooseMenuItem, menuItem, menuOutline } from '#test/fakes/shell/recording-shell.ts';
import { recordedHost } from '#test/support/host/recorded-host.ts';
import { buildAppMenu } from './menu.ts';

const links = ['Sign in to Kivo…', 'Open Kivo on the web'];
const version = '(Kivo Rarezaz 1.0.0)';

test.each([
  ['linux', 'File', 'quit', [...links, '-', 'Check for Updates…', version]],
  ['darwin', 'Kivo Rarezaz', 'closeWindow', [...links, version]],
] as const)('the host menu on %s', async (platform, first, lastFileItem, help) => {
  const { context, updater } = await recordedHost({ platform });
  const menu = buildAppMenu(context);
  expect(menuOutline(menu)).toEqual([...new Set([first, 'File', 'edit', 'View', 'window', 'help'])]);
  expect(menuOutline(menu, 'File')).toEqual(['Install App Package…', '-', lastFileItem]);
  expect(menuOutline(menu, 'help')).toEqual(help);
  const check = vi.spyOn(updater, 'checkInteractive').mockReturnValue();
  chooseMenuItem(menu, platform === 'darwin' ? first : 'help', 'Check for Updates…');
  expect(check).toHaveBeenCalledOnce();
});

test('Help opens the service and switches analytics, where that is available', async () => {
  vi.stubEnv('KIVO_RAREZAZ_TELEMETRY_APP_ID', 'analytics-app');
  const { context, shell, cloud, telemetry } = await recordedHost().finally(vi.unstubAllEnvs);
  const menu = buildAppMenu(context);
  for (const label of links) chooseMenuItem(menu, 'help', label);
  expect(shell.openedExternally).toEqual([cloud.startSignIn(), cloud.baseUrl]);
  const box = menuItem(menu, 'help', 'Share Anonymous Usage Data');
  if (box.type === 'checkbox') box.click(!box.checked);
  expect(telemetry.enabled).toBe(false);
});

test('"Install App Package…" reports failures in the launchpad, but not a cancel', async () => {
  const { context, shell, home, telemetry } = await recordedHost();
  const finished = vi.spyOn(telemetry, 'install');
  const install = async () => {
    finished.mockClear();
    chooseMenuItem(buildAppMenu(context), 'File', 'Install App Package…');
    await vi.waitFor(() => expect(finished).toHaveBeenCalled());
  };
  await install();
  expect(shell.opened).toEqual([]);

  shell.answers.open = [join(home, 'missing.kivoapp')];
  await install();
  vi.spyOn(shell, 'showOpenDialog').mockRejectedValue(new Error('no dialog program'));
  await install();
  await expect
    .poll(() => shell.opened[0]?.page.received)
    .toMatchObject([
      { event: 'host:install-result', payload: { ok: false } },
      { event: 'host:install-result', payload: { ok: false, message: 'no dialog program' } },
    ]);
});
