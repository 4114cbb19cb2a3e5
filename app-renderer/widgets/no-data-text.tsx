import { type ReactNode, useMemo } from 'react';
import { useTranslations } from 'use-intl';
import { isFetching } from '#app-renderer/values/data-source.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { contextReadsOf } from '#platform/dsl/expression/references.ts';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import { useLasting } from './use-lasting.ts';

/** As long as `appear-late` hides a new text. */
const LOADING_DELAY_MS = 200;

interface NoDataTextProps {
  /** The template that gave no data. */
  readonly source: string;
  readonly evalCtx: EvalContext;
  readonly className?: string;
  readonly children: ReactNode;
}

/** What a component without data says: the given text, or that the data is still being loaded. */
export function NoDataText({ source, evalCtx, className = '', children }: NoDataTextProps): ReactNode {
  const t = useTranslations('runtime');
  const reads = useMemo(() => contextReadsOf(source), [source]);
  const isFilling = useRuntimeStore(({ activities }) =>
    activities.some(
      activity =>
        activity.kind === 'operation' &&
        reads.some(({ name, member = '' }) => name === 'state' && activity.fills?.includes(member)),
    ),
  );
  const isLoading = useLasting(isFilling || isFetching(reads, evalCtx), LOADING_DELAY_MS);
  return <p className={`appear-late ${className}`}>{isLoading ? t('loading') : children}</p>;
}
