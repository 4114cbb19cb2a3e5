import { ownField } from '#base/records.ts';
import { defaultUiLocale, pickLocaleFromAcceptLanguage, type UiLocale } from '#i18n/locales.ts';
import { lookup, type MessageTree, type Translator } from '#i18n/translator.ts';
import en from '#messages/en.json' with { type: 'json' };
import ja from '#messages/ja.json' with { type: 'json' };
import zhHans from '#messages/zh-Hans.json' with { type: 'json' };
import type { DesktopShell } from '../shell/desktop-shell.ts';

const CATALOGS: Readonly<Record<UiLocale, MessageTree>> = { en, 'zh-Hans': zhHans, ja };

/** The translator for menus, dialogs and notifications. It only substitutes `{name}` placeholders: no ICU plurals. */
export function makeT(locale: string): Translator {
  const fallback = CATALOGS[defaultUiLocale];
  const catalog = ownField<MessageTree>(CATALOGS, locale) ?? fallback;
  return (key, vars = {}) => {
    let text = lookup(catalog, key) ?? lookup(fallback, key) ?? key;
    for (const [name, value] of Object.entries(vars)) text = text.replaceAll(`{${name}}`, () => String(value));
    return text;
  };
}

/** The first of the user's preferred languages that the host supports. */
export const hostLocale = (shell: Pick<DesktopShell, 'preferredSystemLanguages'>): UiLocale =>
  pickLocaleFromAcceptLanguage(shell.preferredSystemLanguages.join()) ?? defaultUiLocale;
