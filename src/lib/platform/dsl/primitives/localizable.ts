import { z } from 'zod';

export const LOCALE_PATTERN = /^[a-z]{2,3}(-[A-Z][a-z]{3})?(-[A-Z]{2})?$/;

export const Locale = z.string().regex(LOCALE_PATTERN, {
  error: "Locale must be a BCP 47 code, e.g. 'en', 'zh-Hans', 'pt-BR'",
});
export type Locale = z.infer<typeof Locale>;

// Both checks abort: otherwise Zod reports this option's issues, inside the map, and callers want one issue at the
// field itself.
export const LocalizedObject = z
  .record(Locale, z.string().min(1, { abort: true }))
  .refine(texts => Object.keys(texts).length > 0, {
    error: 'LocalizableString object needs at least one locale entry',
    abort: true,
  });
export type LocalizedObject = z.infer<typeof LocalizedObject>;

/** A string that viewers read: plain, or one text for each locale. */
export const LocalizableString = z.union([z.string(), LocalizedObject]);
export type LocalizableString = z.infer<typeof LocalizableString>;
