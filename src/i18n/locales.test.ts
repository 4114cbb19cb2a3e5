/*
 * Tables of inputs and expected results pin how a weighted language header, or a single tag,
 * resolves to a supported locale.
 */
import { expect, test } from 'vitest';
import { lookupSupported, pickLocaleFromAcceptLanguage } from './locales.ts';

// Only hyphens separate subtags, so `en_US` finds nothing. `q=abc` counts as 0, but `q=2` outranks
// the default 1.
test.each([
  ['fr-FR, ja;q=0.8, en;q=0.5', 'ja'],
  ['de, fr', null],
  ['', null],
  [undefined, null],
  ['zh', 'zh-Hans'],
  ['ZH-hans-cn', 'zh-Hans'],
  ['zh-TW', 'zh-Hans'],
  ['en-GB', 'en'],
  ['en_US', null],
  ['en;q=0, ja', 'ja'],
  ['ja;q=abc, en', 'en'],
  ['ja;q=, en', 'en'],
  ['ja;q=0.5, zh;q=0.5', 'ja'],
  ['en, ja;q=2', 'ja'],
  ['*', null],
])('picks the interface language of "%s"', (header, locale) => {
  expect(pickLocaleFromAcceptLanguage(header)).toBe(locale);
});

// `zh-yue` implies no script, so the first Chinese locale wins.
test.each([
  ['zh-TW', ['zh-Hans', 'zh-Hant'], 'zh-Hant'],
  ['zh-yue', ['en', 'zh-Hant', 'zh-Hans'], 'zh-Hant'],
  ['pt', ['en', 'pt-BR'], 'pt-BR'],
  ['EN-us', ['en', 'en-US'], 'en-US'],
  ['pt', ['en'], null],
])("matches %s with an app's own locales %j", (tag, supported, locale) => {
  expect(lookupSupported(tag, supported)).toBe(locale);
});
