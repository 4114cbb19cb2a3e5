import { afterEach, expect, test, vi } from 'vitest';
import { languageDisplayName, resolveAppLocale, writeAppLocaleCookie } from './app-locale.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['fixed', ['en', 'fr'], ['en'], 'fr'],
  ['auto', ['en', 'zh-Hans', 'fr'], ['', 'zh-Hans'], 'zh-Hans'],
  ['auto', ['en', 'zh-Hant', 'fr'], ['zh-TW'], 'zh-Hant'],
  ['auto', ['en-US', 'fr'], ['en'], 'en-US'],
  ['auto', ['de', 'fr'], ['ja', null], 'fr'],
] as const)('%s, supporting %j, for %j', (mode, supportedLocales, candidates, locale) => {
  const i18n = { mode, defaultLocale: 'fr', supportedLocales: [...supportedLocales] };
  expect(resolveAppLocale(i18n, candidates)).toEqual({ ...i18n, locale });
});

test('an app that declares no locales defaults to English', () => {
  expect(resolveAppLocale(undefined, ['ja'])).toEqual({ defaultLocale: 'en', supportedLocales: [] });
});

test('a language is named in its own language, falling back to its code', () => {
  expect(['ja', 'de', 'not a code'].map(languageDisplayName)).toEqual(['日本語', 'Deutsch', 'not a code']);
});

test('the locale choice is stored in a cookie', () => {
  const document = { cookie: '' };
  vi.stubGlobal('document', document);
  vi.stubGlobal('location', { protocol: 'https:' });
  writeAppLocaleCookie('my app', 'zh-Hans');
  expect(document.cookie).toBe('NEXT_LOCALE_app_my%20app=zh-Hans; path=/; max-age=31536000; samesite=lax; secure');
});
