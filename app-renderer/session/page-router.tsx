import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { useTranslations } from 'use-intl';
import { ownField } from '#base/records.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { type HostChrome, useCanViewPage, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { enterPage } from '#platform/ui-kit/focus.ts';
import { pageHasWindowShell } from '../components/layout/page.tsx';
import { useCurrentPage } from '../context/current-page.ts';
import { HostChromeFrame } from '../host/host-chrome.tsx';
import { PageRootRenderer } from '../tree/node-renderer.tsx';

export interface PageRouterProps {
  readonly pages: AppSpec['pages'];
  /** Rendered around pages without a WindowShell. A WindowShell places it itself. */
  readonly hostChrome?: HostChrome | undefined;
  readonly onWindowShellChange?: ((hasWindowShell: boolean) => void) | undefined;
}

/** Renders the session's current page, or a notice if the viewer may not see it. */
export function PageRouter({ pages, hostChrome, onWindowShellChange }: PageRouterProps): ReactNode {
  const mayView = useCanViewPage();
  const name = useCurrentPage();
  const pageTop = usePageTop(name);
  const page = name === undefined ? undefined : ownField(pages, name);
  const hasWindowShell = name !== undefined && page !== undefined && mayView(name) && pageHasWindowShell(page);
  useLayoutEffect(() => onWindowShellChange?.(hasWindowShell), [onWindowShellChange, hasWindowShell]);
  if (name === undefined || !page) return null;
  if (!mayView(name)) return <PageNoAccess />;
  // Keyed by page, so component state such as the selected tab resets on navigation.
  const content = (
    <>
      <div ref={pageTop} />
      <PageRootRenderer key={name} node={page} pageKey={name} />
    </>
  );
  if (!hostChrome || hasWindowShell) return content;
  return <HostChromeFrame chrome={hostChrome}>{content}</HostChromeFrame>;
}

/** When the page changes, scrolls to the returned element and moves the focus into the page that follows it. */
function usePageTop(page: string | undefined): RefObject<HTMLDivElement | null> {
  const { mode } = useRuntime();
  const top = useRef<HTMLDivElement>(null);
  const shown = useRef(page);
  useLayoutEffect(() => {
    if (shown.current === page) return;
    shown.current = page;
    top.current?.scrollIntoView({ block: 'nearest' });
    // A preview must not take the focus from the screen around it.
    const main = mode === 'app' ? top.current?.parentElement?.querySelector('main') : undefined;
    if (main) enterPage(main);
  }, [page, mode]);
  return top;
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
