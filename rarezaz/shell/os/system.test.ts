/*
 * Checks how language tags and folder paths are derived from an environment passed as an argument.
 * The folder expectations describe Linux, where user-dirs.dirs is read.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { systemLanguages, systemPath } from './system.ts';

// Encoding and modifier are cut off first. LANGUAGE entries precede the locale variable, LC_ALL
// hides LANG, and C is too short to count as a language, so the default locale is used.
test.each([
  [{ LANG: 'de_DE.UTF-8' }, ['de-DE']],
  [{ LANGUAGE: 'zh_CN:ja:en', LANG: 'en_US.UTF-8' }, ['zh-CN', 'ja', 'en', 'en-US']],
  [{ LC_ALL: 'sr_RS@latin', LANG: 'en_US' }, ['sr-RS']],
  [{ LANG: 'C.UTF-8' }, [Intl.DateTimeFormat().resolvedOptions().locale]],
])('the languages of %j', (env, languages) => expect(systemLanguages(env)).toEqual(languages));

test('paths follow user-dirs.dirs and KIVO_RAREZAZ_DATA_DIR', () => {
  const config = mkdtempSync(join(tmpdir(), 'system-'));
  writeFileSync(
    join(config, 'user-dirs.dirs'),
    '# chosen\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_DOWNLOAD_DIR="/mnt/x"\n',
  );
  const path = (name: 'documents' | 'downloads' | 'userData', more = {}) =>
    systemPath(name, 'Host', { XDG_CONFIG_HOME: config, ...more });
  expect(path('documents')).toBe(join(homedir(), 'Dokumente'));
  expect(path('downloads')).toBe('/mnt/x');
  expect(path('userData')).toBe(join(config, 'Host'));
  expect(path('userData', { KIVO_RAREZAZ_DATA_DIR: '/tmp/data' })).toBe('/tmp/data/shell');
  rmSync(config, { recursive: true });
});
