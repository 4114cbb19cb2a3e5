/*
 * Lets the user pick the app's language, as a row of buttons or a select box. The choice isn't
 * stored here: it goes to the function from `ChooseLocaleContext`, and the current language comes
 * back through `useAppLocale`.
 */
import { type ReactNode, useContext } from 'react';
import { useTranslations } from 'use-intl';
import { languageDisplayName, useAppLocale } from '#app-renderer/context/app-locale.ts';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { ChooseLocaleContext } from '#app-renderer/context/locale-choice.ts';

export function LanguageSwitcherComponent({ node }: ComponentRendererProps<'LanguageSwitcher'>): ReactNode {
  // Without a chosen locale the first supported one counts as current. The list may be empty,
  // which leaves this undefined until the check below returns.
  const { mode, supportedLocales, locale: current = supportedLocales[0] } = useAppLocale();
  const t = useTranslations('runtime');
  const choose = useContext(ChooseLocaleContext);
  // Stays below the hooks, since React needs them called in the same order on each render.
  if (mode !== 'auto' || supportedLocales.length === 0) return null;
  if (node.variant === 'buttons') {
    return (
      <div className="flex flex-wrap gap-1.5">
        {supportedLocales.map(locale => (
          <button
            key={locale}
            type="button"
            lang={locale}
            aria-pressed={locale === current}
            onClick={() => locale !== current && choose(locale)}
            className={`h-7 rounded-full border px-3 font-medium text-xs ${locale === current ? 'border-transparent bg-foreground text-background' : 'border-border text-foreground hover:bg-accent'}`}
          >
            {languageDisplayName(locale)}
          </button>
        ))}
      </div>
    );
  }
  // Needs no check for the current language, unlike the buttons: a select reports only changes.
  return (
    <select
      aria-label={t('language')}
      value={current}
      onChange={event => choose(event.target.value)}
      className="kivo-language-select h-8 max-w-full rounded-md border border-input bg-background px-2 text-foreground text-sm"
    >
      {supportedLocales.map(locale => (
        <option key={locale} value={locale} lang={locale}>
          {languageDisplayName(locale)}
        </option>
      ))}
    </select>
  );
}
