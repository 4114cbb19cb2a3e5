import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { useTranslations } from 'use-intl';
import { ownField } from '#base/records.ts';
import { PAGE_STATE_KEY, pickCurrentPage } from '#platform/dsl/access/page-access.ts';
import type { AppSpec, PageNode } from '#platform/dsl/document/app-spec.ts';
import { type HostChrome, useCanViewPage, useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import { HostChromeFrame } from '../host/host-chrome.tsx';
import { PageRootRenderer } from '../tree/node-renderer.tsx';

export interface PageRouterProps {
  readonly pages: AppSpec['pages'];
  /** The page keys in document order. */
  readonly pageNames: readonly string[];
  /** Rendered around pages without a WindowShell. A WindowShell places it itself. */
  readonly hostChrome?: HostChrome | undefined;
}

/** Renders the session's current page, or a notice if the viewer may not see it. */
export function PageRouter({ pages, pageNames, hostChrome }: PageRouterProps): ReactNode {
  const mayView = useCanViewPage();
  const requested = useRuntimeStore(({ state }) => state[PAGE_STATE_KEY]);
  const name = pickCurrentPage(pageNames, requested, mayView);
  const page = name === undefined ? undefined : ownField(pages, name);
  if (name === undefined || !page) return null;
  if (!mayView(name)) return <PageNoAccess />;
  // Keyed by page, so component state such as the selected tab resets on navigation.
  const content = (
    <>
      <PageTop page={name} />
      <PageRootRenderer key={name} node={page} pageKey={name} />
    </>
  );
  if (!hostChrome || pageHasWindowShell(page)) return content;
  return <HostChromeFrame chrome={hostChrome}>{content}</HostChromeFrame>;
}

/** Scrolls to the top when the page changes. */
function PageTop({ page }: { readonly page: string }): ReactNode {
  const place = useRef<HTMLDivElement>(null);
  const shown = useRef(page);
  useLayoutEffect(() => {
    if (shown.current !== page) place.current?.scrollIntoView({ block: 'nearest' });
    shown.current = page;
  }, [page]);
  return <div ref={place} />;
}

export const pageHasWindowShell = ({ children }: PageNode): boolean =>
  children.some(({ type }) => type === 'WindowShell');

function PageNoAccess(): ReactNode {
  const t = useTranslations('appRunner.noAccess');
  return (
    <div className="mx-auto flex max-w-md flex-col items-center gap-1 px-4 py-16 text-center">
      <h1 className="font-medium text-sm">{t('title')}</h1>
      <p className="text-muted-foreground text-xs">{t('description')}</p>
    </div>
  );
}
