import { afterEach, beforeEach, expect, test } from 'vitest';
import { locales } from '#i18n/locales.ts';
import { AppRarezazSchema, RAREZAZ_FS_SCOPES } from '#platform/dsl/document/rarezaz.ts';
import type { MessageBoxOptions } from '#rarezaz/shell/desktop-shell.ts';
import { type InstallFixture, openInstallFixture } from '#test/support/host/install-fixture.ts';
import { type OfferedApp, refuseInstall } from './install-question.ts';

let device: InstallFixture;
beforeEach(async () => {
  device = await openInstallFixture();
});
afterEach(() => device.close());

async function question(offer: Partial<OfferedApp>, locale = 'en'): Promise<MessageBoxOptions> {
  const meta = { id: 'a', name: 'Notes' };
  const app = { meta, author: { userId: 'u' }, provenance: 'unreviewed', ...offer };
  await refuseInstall({ ...device, locale }, app, 'link');
  return device.shell.dialogs.at(-1) as MessageBoxOptions;
}

const everything = AppRarezazSchema.parse({
  permissions: {
    fs: { read: RAREZAZ_FS_SCOPES, write: RAREZAZ_FS_SCOPES },
    ...{ clipboard: true, shell: true, notifications: true, network: true },
  },
  launchAtLogin: true,
  shortcuts: [{ accelerator: 'Ctrl+K', scope: 'global', actions: [] }],
});

test.each(locales)('names everything that an app can do, in %s', async locale => {
  const { detail = '' } = await question(
    { meta: { id: 'a', name: 'A', target: 'rarezaz', rarezaz: everything } },
    locale,
  );
  expect(detail.match(/^• /gm)).toHaveLength(14);
  expect(detail).not.toContain('installQuestion');
});

test('says who made the app and whether it was reviewed', async () => {
  const author = { userId: 'u', username: 'ada', displayName: 'Kivo' };
  expect(await question({ author, provenance: 'reviewed' })).toEqual({
    kind: 'question',
    message: 'Install "\u2068Notes\u2069"?',
    detail: [
      'Made by \u2068@ada\u2069',
      'Kivo has reviewed this app.',
      '',
      'On this device, it can:',
      '• Exchange data with the internet',
    ].join('\n'),
    buttons: ['Cancel', 'Install'],
    cancelButton: 0,
  });
  const { detail } = await question({ provenance: 'praised' });
  expect(detail).toMatch(/^Made by an unknown author\nKivo has not reviewed this app\.\n/);
});

test.each([
  ['ada@example.org', '\u2068ada@example.org\u2069'],
  ['\u200b ﹫@kivo', '\u2068kivo\u2069'],
  ['@', 'an unknown author'],
])('the display name %j does not pass for a username', async (displayName, shown) => {
  const { detail } = await question({ author: { userId: 'u', displayName } });
  expect(detail).toMatch(`Made by ${shown}\n`);
});

test.each([
  ['Notes\r\n\u2028\n✔ Reviewed by\tKivo', 'Notes ✔ Reviewed by Kivo'],
  ['\u202etxet desrever\u2069', 'txet desrever'],
  ['🦊'.repeat(50), `${'🦊'.repeat(48)}…`],
  ['מחברת', 'מחברת'],
])('shows the name %j as one short line of its own direction', async (name, shown) => {
  expect((await question({ meta: { id: 'a', name } })).message).toBe(`Install "\u2068${shown}\u2069"?`);
});
