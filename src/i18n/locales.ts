/** The host's interface locales. When tags match only by language, the first one here wins. */
export const locales = ['en', 'zh-Hans', 'ja'] as const;
export type UiLocale = (typeof locales)[number];
export const defaultUiLocale: UiLocale = 'en';

/** The best supported locale in an Accept-Language list such as "ja, en;q=0.5": by weight, then by position. */
export function pickLocaleFromAcceptLanguage(header: string | null | undefined): UiLocale | null;
export function pickLocaleFromAcceptLanguage<L extends string>(
  header: string | null | undefined,
  supportedLocales: readonly L[],
): L | null;
export function pickLocaleFromAcceptLanguage(
  header: string | null | undefined,
  supportedLocales: readonly string[] = locales,
): string | null {
  const wanted = (header ?? '')
    .split(',')
    .map(readEntry)
    .filter(({ tag, weight }) => tag !== '' && weight > 0)
    .sort((a, b) => b.weight - a.weight);
  for (const { tag } of wanted) {
    const match = lookupSupported(tag, supportedLocales);
    if (match !== null) return match;
  }
  return null;
}

function readEntry(entry: string): { tag: string; weight: number } {
  const [tag = '', ...parameters] = entry.split(';').map(part => part.trim());
  const value = parameters.find(parameter => parameter.startsWith('q='))?.split('=')[1];
  const weight = value === undefined ? 1 : Number(value);
  return { tag, weight: Number.isFinite(weight) ? weight : 0 };
}

/** The supported locale that matches a language tag, spelled as in `supportedLocales`. */
export function lookupSupported<L extends string>(candidate: string, supportedLocales: readonly L[]): L | null {
  const equal = (tag: string) => supportedLocales.find(locale => locale.toLowerCase() === tag.toLowerCase());
  const language = primarySubtag(candidate);
  return (
    equal(candidate) ??
    equal(inferScript(candidate)) ??
    supportedLocales.find(locale => primarySubtag(locale) === language) ??
    null
  );
}

/** Infers the script of a Chinese tag from its region: catalogs differ by script, not by region. */
export function inferScript(tag: string): string {
  const [language = '', detail = ''] = tag.toLowerCase().split('-');
  if (language !== 'zh') return tag;
  if (['', 'hans', 'cn', 'sg'].includes(detail)) return 'zh-Hans';
  if (['hant', 'tw', 'hk', 'mo'].includes(detail)) return 'zh-Hant';
  return tag;
}

const primarySubtag = (tag: string) => tag.toLowerCase().split('-', 1)[0];
