import type { ReactNode } from 'react';
import { useUiLocale } from '#i18n/use-ui-locale.ts';
import { formatRelativeDate } from '#platform/ui-kit/format/format-relative-date.ts';
import { useNow } from '#platform/ui-kit/hooks/use-now.ts';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';

/** A relative time that keeps itself current. */
export function Age({ since, className }: { readonly since: string; readonly className?: string }): ReactNode {
  const text = formatRelativeDate(since, useUiLocale(), useNow());
  return (
    <time dateTime={since} className={mergeClassNames('whitespace-nowrap text-[11px] text-shell-muted', className)}>
      {text}
    </time>
  );
}
