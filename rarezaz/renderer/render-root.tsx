/*
 * Does the page-wide setup and then mounts the React tree. Modules are evaluated in import order,
 * so the Zod setting must stay the first import, ahead of those that may create schemas.
 */
import './no-generated-code.ts';
import './styles.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { type IntlConfig, IntlProvider } from 'use-intl';
import { setPublicBaseUrl } from '#platform/ui-kit/public-base-url.ts';
import type { HostInfo } from '../shared/api.ts';
import { AppRoot } from './app-root.tsx';
import { guardBelowDialogs } from './double-clicks.ts';
import { guardInput } from './guard-input.ts';
import { installCloudFetchShim } from './host/cloud-fetch.ts';
import { renewPageAfterApps } from './routing/renew-page.ts';

export function renderRoot(container: HTMLElement, host: HostInfo, intl: IntlConfig): void {
  installCloudFetchShim();
  // Goes before the render because `stopImmediatePropagation` holds back only listeners added
  // later, such as the route hook's.
  renewPageAfterApps();
  setPublicBaseUrl(host.cloud.baseUrl);
  guardInput();
  guardBelowDialogs();
  // Synchronous, so that the root view subscribes before a host event can make `host` stale.
  flushSync(() =>
    createRoot(container).render(
      <IntlProvider {...intl}>
        <AppRoot host={host} />
      </IntlProvider>,
    ),
  );
}
