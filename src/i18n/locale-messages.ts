import type en from '#messages/en.json';
import type { UiLocale } from './locales.ts';
import type { PAGE_TEXTS } from './page-texts.ts';

/** The texts of all pages in one language. The three catalogs have the same keys. */
export type MessageCatalog = Pick<typeof en, (typeof PAGE_TEXTS)[number]>;

/** Lazy loaders, so that a window loads only its own catalog. */
export const localeMessages: Readonly<Record<UiLocale, () => Promise<MessageCatalog>>> = {
  en: async () => (await import('#messages/en.json', { with: { type: 'json' } })).default,
  'zh-Hans': async () => (await import('#messages/zh-Hans.json', { with: { type: 'json' } })).default,
  ja: async () => (await import('#messages/ja.json', { with: { type: 'json' } })).default,
};

// Lets the compiler check the message keys that pages use.
declare module 'use-intl' {
  interface AppConfig {
    Locale: UiLocale;
    Messages: MessageCatalog;
  }
}
