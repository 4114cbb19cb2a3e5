import { createContext, useContext } from 'react';
import type { RunActions } from './use-action-dispatch.ts';

/** Shared by all nodes of a page. A single context, because every node reads it on every render. */
export interface PageScope {
  /** The page's key in the app's document. Undefined for pages rendered outside a running app. */
  readonly pageKey: string | undefined;
  readonly locale: string | undefined;
  readonly defaultLocale: string;
  /** Whether rendered elements get `data-kivo-node-*` attributes. */
  readonly tagged: boolean;
  readonly runActions: RunActions;
}

export const PageScopeContext = createContext<PageScope | null>(null);

export function usePageScope(): PageScope {
  const scope = useContext(PageScopeContext);
  if (!scope) throw new Error('Nodes must be rendered inside a PageRootRenderer');
  return scope;
}
