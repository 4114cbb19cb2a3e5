import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { AppSpec } from '#platform/dsl/app-spec.ts';
import { PAGE_STATE_KEY, pickCurrentPage } from '#platform/dsl/page-access.ts';
import { ownField } from '#platform/dsl/records.ts';
import { useCanViewPage, useRuntimeStore } from '#platform/runtime/runtime-hooks.ts';
import { PageRootRenderer } from './node-renderer.tsx';

export interface PageRouterProps {
  readonly pages: AppSpec['pages'];
  /** The keys of the pages in their order. */
  readonly pageNames: readonly string[];
}

/** Draws the session's current page, or says that the viewer may not see it. */
export function PageRouter({ pages, pageNames }: PageRouterProps): ReactNode {
  const mayView = useCanViewPage();
  const requested = useRuntimeStore(({ state }) => state[PAGE_STATE_KEY]);
  const name = pickCurrentPage(pageNames, requested, mayView);
  const page = name === undefined ? undefined : ownField(pages, name);
  if (name === undefined || !page) return null;
  if (!mayView(name)) return <PageNoAccess />;
  // The key keeps what one page remembers, such as a chosen tab, from another.
  return <PageRootRenderer key={name} node={page} pageKey={name} />;
}

function PageNoAccess(): ReactNode {
  const t = useTranslations('appRunner.noAccess');
  return (
    <div className="mx-auto flex max-w-md flex-col items-center gap-1 px-4 py-16 text-center">
      <h1 className="font-medium text-sm">{t('title')}</h1>
      <p className="text-muted-foreground text-xs">{t('description')}</p>
    </div>
  );
}
