// The page's entry point. It stays small, so that it asks the host and fetches the texts while the browser is still
// compiling React and the screens. Importing the stylesheet here would hold that up too.
import { systemTimeZone } from '#base/time-zone.ts';
import { localeMessages } from '#i18n/locale-messages.ts';
import { defaultUiLocale, pickLocaleFromAcceptLanguage, type UiLocale } from '#i18n/locales.ts';
import type { HostInfo } from '../shared/api.ts';
import type { PageBridge } from '../shared/page-bridge.ts';
import { PRODUCT_NAME } from '../shared/product.ts';

/** A window that was opened ahead gets its route when the user opens an app. */
async function whenRouted({ isStandalone }: PageBridge): Promise<void> {
  if (!isStandalone() || location.hash) return;
  await new Promise(resolve => addEventListener('hashchange', resolve, { once: true }));
}

/** Escape can stop a load before the page gets any keys. The delay is for a file that is really missing. */
function loadAgain(): Promise<never> {
  setTimeout(() => location.reload(), 500);
  return new Promise(() => {});
}

async function bootstrapRenderer(): Promise<void> {
  const container = document.getElementById('root') as HTMLElement;
  const bridge = window.kivoRarezaz;
  if (!bridge) {
    container.appendChild(document.createElement('p')).textContent = `${PRODUCT_NAME} bridge unavailable.`;
    return;
  }
  const screens = bridge.isStandalone() ? import('./app-window.tsx') : import('./render-root.tsx');
  const fetchHostInfo = () => bridge.invoke('host.info') as Promise<HostInfo>;
  const info = whenRouted(bridge).then(fetchHostInfo);
  // The host nearly always chooses the same language, so fetch its texts without waiting for the answer.
  const { locale: systemLocale } = new Intl.PluralRules().resolvedOptions();
  void localeMessages[pickLocaleFromAcceptLanguage(systemLocale) ?? defaultUiLocale]();
  const host = await info;
  const locale = Object.hasOwn(localeMessages, host.locale) ? (host.locale as UiLocale) : defaultUiLocale;
  // `lang` selects the right CJK glyph variants and the screen reader's voice.
  document.documentElement.lang = locale;
  const [{ renderRoot }, messages] = await Promise.all([screens, localeMessages[locale]()]).catch(loadAgain);
  // Fetched again, because nothing has listened to the host's events, such as a sign-in, while the screens loaded.
  renderRoot(container, await fetchHostInfo(), { locale, messages, timeZone: systemTimeZone() });
}

void bootstrapRenderer();
