/** The sentence of a system prompt that tells a model in which language to reply. */
export function buildLocaleSteer(locale: string): string {
  return `Reply to the user in ${displayLanguage(locale)}. Tool calls, identifiers, code, and content the user provided in another language should not be translated.`;
}

/** The English name of a locale's language; the code itself where there is none. */
export function displayLanguage(locale: string): string {
  try {
    return new Intl.DisplayNames('en', { type: 'language' }).of(locale) ?? locale;
  } catch {
    return locale;
  }
}
