import { createContext, useContext } from 'react';
import { decodeUrlText } from '#base/url-text.ts';
import { lookupSupported } from '#i18n/locales.ts';
import { displayLanguage } from '#platform/agent/locale-steer.ts';
import type { AppI18n } from '#platform/dsl/document/app-meta.ts';

/** The locale of a running app. Resolved from the host's locale, but may be one that the host doesn't support. */
export interface AppLocale {
  /** Absent only for an app that declares no languages. */
  readonly locale?: string | undefined;
  readonly defaultLocale: string;
  readonly mode?: AppI18n['mode'] | undefined;
  readonly supportedLocales: readonly string[];
}

const UNDECLARED: AppLocale = { defaultLocale: 'en', supportedLocales: [] };

/** Picks the first candidate that the app supports, unless its locale is fixed. Empty candidates are skipped. */
export function resolveAppLocale(
  i18n: AppI18n | undefined,
  candidates: readonly (string | null | undefined)[],
): AppLocale {
  if (!i18n) return UNDECLARED;
  const wanted = i18n.mode === 'auto' ? candidates : [];
  const matches = wanted.map(candidate => candidate && lookupSupported(candidate, i18n.supportedLocales));
  return { ...i18n, locale: matches.find(Boolean) || i18n.defaultLocale };
}

export const AppLocaleContext = createContext<AppLocale>(UNDECLARED);
export const useAppLocale = (): AppLocale => useContext(AppLocaleContext);

/** The name of a language in that language. */
export const languageDisplayName = (locale: string): string => displayLanguage(locale, locale);

const COOKIE_MAX_AGE_S = 365 * 86_400;

const cookiePrefix = (appId: string): string => `NEXT_LOCALE_app_${encodeURIComponent(appId)}=`;

export function readAppLocaleCookie(appId: string): string | undefined {
  const prefix = cookiePrefix(appId);
  const cookie = document.cookie.split('; ').find(each => each.startsWith(prefix));
  return cookie && decodeUrlText(cookie.slice(prefix.length));
}

/** Stores the viewer's locale choice for an app. */
export function writeAppLocaleCookie(appId: string, locale: string): void {
  const secure = location.protocol === 'https:' ? '; secure' : '';
  // biome-ignore lint/suspicious/noDocumentCookie: must be set synchronously, and the Cookie Store API is async
  document.cookie = `${cookiePrefix(appId)}${encodeURIComponent(locale)}; path=/; max-age=${COOKIE_MAX_AGE_S}; samesite=lax${secure}`;
}
