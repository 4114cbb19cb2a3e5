import { createContext, useContext } from 'react';
import type { RunActions } from './use-action-dispatch.ts';

/** What all nodes of a page share. One context, since each node reads it at each drawing. */
export interface PageScope {
  /** The page's key in the app's document. Pages drawn outside a running app have none. */
  readonly pageKey: string | undefined;
  readonly locale: string | undefined;
  readonly defaultLocale: string;
  /** Whether the drawn elements tell which node they belong to. */
  readonly tagged: boolean;
  readonly runActions: RunActions;
}

export const PageScopeContext = createContext<PageScope | null>(null);

export function usePageScope(): PageScope {
  const scope = useContext(PageScopeContext);
  if (!scope) throw new Error('Nodes are drawn inside a PageRootRenderer');
  return scope;
}
