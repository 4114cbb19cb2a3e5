/*
 * Shows a single page of an app spec through the app's own renderer, with the live parts replaced
 * by static ones. A store filled from the spec's initial state and a query manager that answers
 * from sample rows are created once per mount and handed to the runtime provider. The page is then
 * chosen from the spec's keys by the viewer's access, and drawn inside the locale, target, theme
 * and dialog wrappers. A later change to the spec's pages, meta or access is followed, but one to
 * its initial state or to the rows needs a new mount.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { AppLocaleContext, resolveAppLocale } from '#app-renderer/context/app-locale.ts';
import { RarezazTargetContext } from '#app-renderer/host/rarezaz-target.ts';
import { PageRootRenderer } from '#app-renderer/tree/node-renderer.tsx';
import { ThemeScopeRoot } from '#app-renderer/tree/theme-scope-root.tsx';
import { ownField } from '#base/records.ts';
import { canViewPage, pickCurrentPage } from '#platform/dsl/access/page-access.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { PageViewer } from '#platform/runtime/react/runtime-hooks.ts';
import { RuntimeProvider } from '#platform/runtime/react/runtime-provider.tsx';
import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import type { AssetUrlRequest } from '#platform/runtime/transport/transport.ts';
import { DialogHost } from '#platform/ui-kit/controls/dialogs.tsx';
import { type CollectionRows, createStaticQueryManager } from './static-query-manager.ts';

export interface StaticAppPreviewProps {
  readonly spec: AppSpec;
  readonly appId: string;
  /**
   * Handed to the runtime as the version of the assets.
   */
  readonly specVersionId?: string | undefined;
  readonly cdnAssetUrls?: AssetUrlRequest['cdnAssetUrls'];
  readonly locale?: string | undefined;
  /** Read once, like the spec's initial state. */
  readonly collectionRows?: CollectionRows | undefined;
  /** If given, the first page that this viewer may see is shown. */
  readonly viewer?: PageViewer | undefined;
}

/**
 * Defined outside the component, so that the provider gets the same array on every render.
 */
const NO_COLLECTIONS: readonly string[] = [];
/**
 * One shared object, so the context value keeps its identity and its readers don't render again
 * for nothing.
 */
const STATIC_RAREZAZ_BRIDGE = {};

/** Renders one page of an app from sample rows. Nothing is fetched or saved, and no mount action or timer runs. */
export function StaticAppPreview(props: StaticAppPreviewProps): ReactNode {
  const { spec, appId, specVersionId, cdnAssetUrls, locale, collectionRows, viewer } = props;
  // The initializer runs on the first render, which keeps store and query manager the same for as
  // long as the preview is mounted.
  const [runtime] = useState(() => {
    const store = createRuntimeStore({ state: spec.session?.initialState });
    store.getState().markMounted();
    return { store, queryManager: createStaticQueryManager(collectionRows) };
  });
  const pages = useMemo(() => Object.keys(spec.pages), [spec.pages]);
  // The locale is passed as a list of preferences, which is empty if none was given.
  const appLocale = useMemo(() => resolveAppLocale(spec.meta.i18n, locale ? [locale] : []), [spec.meta.i18n, locale]);
  // Undefined without a viewer, so that the spec's page rules are left out for a caller who names
  // none.
  const pageAccess = viewer && spec.access?.pages;
  // No page is asked for by name, so the choice falls to the first one that passes the check.
  const pageKey = pickCurrentPage(pages, undefined, name => canViewPage(pageAccess, name, viewer));
  const page = pageKey === undefined ? undefined : ownField(spec.pages, pageKey);
  // Covers a spec without pages as well as a viewer who may see none of them. It stands after the
  // hooks, which must run in the same order on every render.
  if (!page) return <p className="p-4 text-shell-muted text-xs">No pages.</p>;

  return (
    <RuntimeProvider
      {...runtime}
      appId={appId}
      collectionNames={NO_COLLECTIONS}
      assetVersionId={specVersionId}
      cdnAssetUrls={cdnAssetUrls}
      usesNow={false}
      mode="static-preview"
      pages={pages}
      pageAccess={pageAccess}
      viewer={viewer}
    >
      <AppLocaleContext value={appLocale}>
        <RarezazTargetContext value={spec.meta.target === 'rarezaz' ? STATIC_RAREZAZ_BRIDGE : null}>
          <ThemeScopeRoot meta={spec.meta} variant="static">
            <DialogHost>
              <PageRootRenderer node={page} pageKey={pageKey} />
            </DialogHost>
          </ThemeScopeRoot>
        </RarezazTargetContext>
      </AppLocaleContext>
    </RuntimeProvider>
  );
}
