import type en from '#messages/en.json';
import type { UiLocale } from './locales.ts';

/** All interface texts of one language. The three catalogs have the same keys. */
export type MessageCatalog = typeof en;

/** Gives a window the catalog of its language; the others stay unloaded. */
export const localeMessages: Readonly<Record<UiLocale, () => Promise<MessageCatalog>>> = {
  en: async () => (await import('#messages/en.json', { with: { type: 'json' } })).default,
  'zh-Hans': async () => (await import('#messages/zh-Hans.json', { with: { type: 'json' } })).default,
  ja: async () => (await import('#messages/ja.json', { with: { type: 'json' } })).default,
};

// Makes the compiler check the keys that pages ask for.
declare module 'use-intl' {
  interface AppConfig {
    Locale: UiLocale;
    Messages: MessageCatalog;
  }
}
