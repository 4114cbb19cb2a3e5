import { type ReactNode, useEffect, useEffectEvent } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { usePageScope } from '#app-renderer/context/page-scope.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { isPageFullBleed, isPageUnwrapped } from '#platform/dsl/components/catalog.ts';
import { useRuntime, useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import { runMountActions } from './run-mount-actions.ts';

const WIDTHS = { narrow: 'max-w-3xl', default: 'max-w-5xl', wide: 'max-w-7xl', full: '' };

export function PageComponent({ node, dispatch, renderChild }: ComponentRendererProps<'Page'>): ReactNode {
  const { id, width = 'default', onMount, children } = node;
  const store = useRuntimeStoreApi();
  const { sessionOnCreate } = useRuntime();
  const { pageKey = '__entry', locale } = usePageScope();
  const key = id ?? pageKey;
  const mount = useEffectEvent(() => runMountActions(store, key, { sessionOnCreate, onMount, dispatch }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: re-run when the page or its actions change
  useEffect(() => void mount(), [key, onMount, sessionOnCreate]);

  const content = renderChildren(children, renderChild, child =>
    isPageUnwrapped(child) || isPageFullBleed(child) ? null : {},
  );
  if (children.some(isPageFullBleed)) {
    return (
      <div lang={locale} className="kivo-page-fullbleed @container flex min-h-0 flex-1 flex-col">
        <div className="flex min-h-0 flex-1 flex-col">{content}</div>
      </div>
    );
  }
  return (
    <div lang={locale} className="@container">
      <div className={`kivo-page mx-auto flex flex-col gap-6 p-4 @2xl:p-6 ${WIDTHS[width]}`}>{content}</div>
    </div>
  );
}
