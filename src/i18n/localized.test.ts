/*
 * These tests pin the fallback order for localized texts: requested locale, default locale, then
 * the first text that isn't empty.
 */
import { expect, test } from 'vitest';
import { pickAppDescription, pickAppName, pickLocalized } from './localized.ts';

const name = { en: 'Notes', ja: 'メモ' };

// An empty entry in an object is passed over, but an empty plain string is returned as it is.
// `constructor` must not reach the inherited member.
test.each([
  ['plain', 'ja', undefined, 'plain'],
  ['', 'ja', undefined, ''],
  [name, 'ja', undefined, 'メモ'],
  [name, 'zh-Hans', undefined, 'Notes'],
  [name, 'zh-Hans', 'fr', 'Notes'],
  [name, 'en-GB', 'ja', 'メモ'],
  [{ ja: '', en: 'Notes' }, 'ja', undefined, 'Notes'],
  [{ ja: '' }, 'ja', undefined, ''],
  [{}, 'constructor', undefined, ''],
])('picks from %j for %s with the default %s', (value, locale, defaultLocale, text) => {
  expect(pickLocalized(value, locale, defaultLocale)).toBe(text);
});

test("an app's titles follow its own default locale", () => {
  const meta = { name, i18n: { defaultLocale: 'ja' } };
  expect(pickAppName(meta)).toBe('メモ');
  expect(pickAppName(meta, 'en')).toBe('Notes');
  // Without `i18n` the default is `en`, which is absent here, so the only text is used.
  expect(pickAppName({ name: { ja: 'メモ' } })).toBe('メモ');
  expect(pickAppDescription(meta)).toBe('');
  expect(pickAppDescription({ ...meta, description: name })).toBe('メモ');
});
