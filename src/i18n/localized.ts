import { ownField } from '#base/records.ts';
import type { LocalizableString } from '#platform/dsl/primitives/localizable.ts';

/** Picks a locale's string from a localizable value. Locale codes are compared verbatim. */
export function pickLocalized(value: LocalizableString, locale?: string | null, defaultLocale = 'en'): string {
  if (typeof value === 'string') return value;
  const candidates = [ownField(value, locale ?? ''), ownField(value, defaultLocale), ...Object.values(value)];
  return candidates.find(text => typeof text === 'string' && text !== '') ?? '';
}

interface AppTitles {
  name: LocalizableString;
  description?: LocalizableString | null | undefined;
  i18n?: { defaultLocale: string } | null | undefined;
}

/** An app's name for a locale; without one, for the app's own default locale. */
export function pickAppName(meta: AppTitles, locale?: string | null): string {
  return pickTitle(meta, meta.name, locale);
}

export function pickAppDescription(meta: AppTitles, locale?: string | null): string {
  return meta.description == null ? '' : pickTitle(meta, meta.description, locale);
}

function pickTitle(meta: AppTitles, value: LocalizableString, locale: string | null | undefined): string {
  const defaultLocale = meta.i18n?.defaultLocale ?? 'en';
  return pickLocalized(value, locale ?? defaultLocale, defaultLocale);
}
