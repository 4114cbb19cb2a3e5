import { prefersReducedMotion } from '#base/motion.ts';
import { PAGE_STATE_KEY } from '#platform/dsl/access/page-access.ts';
import type { RuntimeStore } from '../state/store.ts';
import { parseAssetRef, withDownloadName } from '../transport/asset-ref.ts';
import type { AssetUrlRequest, RuntimeTransport } from '../transport/transport.ts';

import type { Navigate } from './action-deps.ts';

export interface NavigatorOptions {
  /** The keys of the app's pages. */
  pages: readonly string[];
  storeApi: RuntimeStore;
  transport: RuntimeTransport;
  appId: string;
  assetVersionId?: string | undefined;
  cdnAssetUrls?: AssetUrlRequest['cdnAssetUrls'];
  /** Handles targets outside the app. */
  hostNavigate?: Navigate | undefined;
}

/** Handles `navigate` actions: opens a page of the app, scrolls, downloads one of the app's assets, or leaves the app. */
export function createNavigator(options: NavigatorOptions): Navigate {
  const { pages, storeApi, transport, appId, assetVersionId, cdnAssetUrls, hostNavigate } = options;
  return to => {
    if (scrollToAnchor(to)) return;
    const asset = parseAssetRef(to);
    if (pages.includes(to)) {
      storeApi.getState().setState(PAGE_STATE_KEY, to);
    } else if (asset) {
      const url = transport.assetUrl({ appId, name: asset.name, versionId: assetVersionId, cdnAssetUrls });
      location.assign(withDownloadName(url, asset.downloadAs));
    } else if (hostNavigate) {
      hostNavigate(to);
    } else if (/^(\/|https?:)/i.test(to) && !isThisPage(to)) {
      // Other schemes, "javascript:" above all, would let an app run script in this page. And the host routes by query
      // and hash, so with this page's URL an app could open another app or the Builder in its window.
      location.assign(to);
    }
  };
}

/** Scrolls to the element that "#id" names. Returns false if there is none. */
export function scrollToAnchor(target: string): boolean {
  const element = target.startsWith('#') ? document.getElementById(target.slice(1)) : null;
  element?.scrollIntoView({ behavior: prefersReducedMotion() ? 'instant' : 'smooth', block: 'start' });
  return element !== null;
}

/** Whether a URL points at the current page, ignoring query and hash. */
export function isThisPage(address: string): boolean {
  const pathOf = (target: string) => URL.parse(target, location.href)?.href.replace(/(index\.html)?([?#].*)?$/, '');
  return pathOf(address) === pathOf(location.href);
}
