import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { findOnPath, setUpInterfaceFont } from './setup.js';

test.skipIf(!findOnPath(['fc-list']) && process.env.CI !== 'true').each([
  [{ LANG: 'ja_JP.UTF-8' }, true],
  [{ LANGUAGE: 'de:zh_CN', LANG: 'de_DE.UTF-8' }, true],
  [{ LANGUAGE: 'en:ja' }, false],
  [{ LANG: 'de_DE.UTF-8' }, false],
])('without fonts, %j names the font package: %s', (locale, isNamed) => {
  const folder = mkdtempSync(join(tmpdir(), 'no-fonts-'));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => {
    warn.mockRestore();
    rmSync(folder, { recursive: true });
  });
  const FONTCONFIG_FILE = join(folder, 'fonts.conf');
  writeFileSync(FONTCONFIG_FILE, `<fontconfig><dir>${folder}</dir><cachedir>${folder}</cachedir></fontconfig>`);

  setUpInterfaceFont({ PATH: process.env.PATH, FONTCONFIG_FILE, ...locale }, () => false);

  expect(warn.mock.calls.join().includes('fonts-droid-fallback')).toBe(isNamed);
});
