import { type ReactNode, useMemo } from 'react';
import { IntlProvider } from 'use-intl';
import { localeMessages } from '#i18n/locale-messages.ts';
import { locales, lookupSupported } from '#i18n/locales.ts';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import type { AppI18n } from '#platform/dsl/document/app-meta.ts';
import { type AppLocale, AppLocaleContext, resolveAppLocale } from '../context/app-locale.ts';
import { ChooseLocaleContext, useLocaleChoice } from '../context/locale-choice.ts';
import { lazyModule, useLazyModule } from '../widgets/lazy-module.ts';

const catalogs = {
  en: lazyModule('Texts', localeMessages.en),
  'zh-Hans': lazyModule('Texts', localeMessages['zh-Hans']),
  ja: lazyModule('Texts', localeMessages.ja),
};

interface AppLanguageProps {
  readonly appId: string;
  readonly i18n: AppI18n | undefined;
  /** Overrides the resolved locale. */
  readonly appLocale: AppLocale | undefined;
  readonly children: ReactNode;
}

/** Shows the app and the texts of its components, such as "Next", in one language, if there is a catalog for it. */
export function AppLanguage({ appId, i18n, appLocale, children }: AppLanguageProps): ReactNode {
  const hostLocale = useUiLocale();
  const [chosenLocale, chooseLocale] = useLocaleChoice(appId);
  const ownLocale = useMemo(() => resolveAppLocale(i18n, [chosenLocale, hostLocale]), [i18n, chosenLocale, hostLocale]);
  const { locale } = appLocale ?? ownLocale;
  const uiLocale = (locale && lookupSupported(locale, locales)) || hostLocale;
  const messages = useLazyModule(catalogs[uiLocale], uiLocale !== hostLocale);
  return (
    <AppLocaleContext value={appLocale ?? ownLocale}>
      <ChooseLocaleContext value={chooseLocale}>
        {/* Without `messages`, those of the host's page are inherited. */}
        <IntlProvider locale={uiLocale} {...(messages && { messages })}>
          {children}
        </IntlProvider>
      </ChooseLocaleContext>
    </AppLocaleContext>
  );
}
