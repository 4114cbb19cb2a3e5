import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';

/** The box around a table or a chart. */
export const DATA_SURFACE = 'rounded-lg border border-border bg-background shadow-app';

interface NoDataProps {
  readonly className: string;
  /** Shown above the message. */
  readonly children?: ReactNode;
}

export function NoData({ className, children }: NoDataProps): ReactNode {
  const t = useTranslations('runtime');
  return (
    <div className={`${DATA_SURFACE} text-center text-muted-foreground text-sm ${className}`}>
      {children}
      <p className="appear-late">{t('noData')}</p>
    </div>
  );
}
