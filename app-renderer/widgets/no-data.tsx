import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { NoDataText } from './no-data-text.tsx';

/** The box around a table or a chart. */
export const DATA_SURFACE = 'rounded-lg border border-border bg-background shadow-app';

interface NoDataProps {
  /** The node's `source`, and its context. */
  readonly source: string;
  readonly evalCtx: EvalContext;
  readonly className: string;
  /** Shown above the message. */
  readonly children?: ReactNode;
}

export function NoData({ className, children, ...source }: NoDataProps): ReactNode {
  const t = useTranslations('runtime');
  return (
    <div className={`${DATA_SURFACE} text-center text-muted-foreground text-sm ${className}`}>
      {children}
      <NoDataText {...source}>{t('noData')}</NoDataText>
    </div>
  );
}
