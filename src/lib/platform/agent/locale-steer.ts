/** The sentence of a system prompt that tells a model in which language to reply. */
export function buildLocaleSteer(locale: string): string {
  return `Reply to the user in ${displayLanguage(locale)}. Tool calls, identifiers, code, and content the user provided in another language should not be translated.`;
}

/** The name of a locale's language in the language `shownIn`; falls back to the code itself. */
export function displayLanguage(locale: string, shownIn = 'en'): string {
  try {
    return new Intl.DisplayNames(shownIn, { type: 'language' }).of(locale) ?? locale;
  } catch {
    return locale;
  }
}
