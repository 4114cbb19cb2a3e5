import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { AppLink } from '#app-renderer/widgets/app-link.tsx';
import { useCanViewPage } from '#platform/runtime/react/runtime-hooks.ts';

/** Narrower than for other links: here "mailto:" and "tel:" targets become `navigate` actions. */
const isAbsoluteHttpHref = (to: string): boolean => /^(https?:)?\/\//i.test(to);

export function BreadcrumbComponent({ node, dispatch, interpolate }: ComponentRendererProps<'Breadcrumb'>): ReactNode {
  const canView = useCanViewPage();
  const t = useTranslations('runtime');
  const crumb = (label: string, to: string, isLast: boolean) => {
    if (isLast) {
      return (
        <span aria-current="page" className="min-w-0 font-medium text-foreground">
          {label}
        </span>
      );
    }
    if (!to || !canView(to)) return <span className="min-w-0">{label}</span>;
    return (
      <AppLink
        to={to}
        dispatch={dispatch}
        external={isAbsoluteHttpHref(to)}
        className="min-w-0 underline-offset-4 hover:text-foreground hover:underline"
      >
        {label}
      </AppLink>
    );
  };
  return (
    <nav aria-label={t('breadcrumb')}>
      <ol className="flex flex-wrap gap-x-2 gap-y-1 text-muted-foreground text-sm">
        {node.items.map(({ label, to }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the items are fixed by the document
          <li key={index} className="flex max-w-full gap-2">
            {index > 0 && <span aria-hidden="true">/</span>}
            {crumb(interpolate(label), interpolate(to), index === node.items.length - 1)}
          </li>
        ))}
      </ol>
    </nav>
  );
}
