import './no-generated-code.ts';
import './styles.css';
import { createRoot } from 'react-dom/client';
import { IntlProvider } from 'use-intl';
import { localeMessages } from '#i18n/locale-messages.ts';
import { defaultUiLocale, type UiLocale } from '#i18n/locales.ts';
import { setPublicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import type { HostInfo } from '../shared/api.ts';
import { PRODUCT_NAME } from '../shared/product.ts';
import { AppRoot } from './app-root.tsx';
import { installCloudFetchShim } from './host/cloud-fetch.ts';

async function bootstrapRenderer(): Promise<void> {
  const root = createRoot(document.getElementById('root') as HTMLElement);
  const bridge = window.kivoRarezaz;
  if (!bridge) {
    root.render(<p>{PRODUCT_NAME} bridge unavailable.</p>);
    return;
  }
  const host = (await bridge.invoke('host.info')) as HostInfo;
  installCloudFetchShim();
  setPublicBaseUrl(host.cloud.baseUrl);
  const locale = Object.hasOwn(localeMessages, host.locale) ? (host.locale as UiLocale) : defaultUiLocale;
  // `lang` selects the right CJK glyph variants and the screen reader's voice.
  document.documentElement.lang = locale;
  const messages = await localeMessages[locale]();
  root.render(
    <IntlProvider locale={locale} messages={messages} timeZone={Intl.DateTimeFormat().resolvedOptions().timeZone}>
      <AppRoot host={host} />
    </IntlProvider>,
  );
}

void bootstrapRenderer();
