import { type ReactNode, useMemo } from 'react';
import { useTranslations } from 'use-intl';
import { isLoading, loadErrorOf } from '#app-renderer/values/data-source.ts';
import { ownField } from '#base/records.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { contextReadsOf } from '#platform/dsl/expression/references.ts';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import { LoadError } from './load-error.tsx';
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

/** What a component without data says: the given text, that its data is being loaded for the first time, or why it can't be. */
export function NoDataText({ source, evalCtx, className = '', children }: NoDataTextProps): ReactNode {
  const t = useTranslations('runtime');
  const reads = useMemo(() => contextReadsOf(source), [source]);
  const isFilling = useRuntimeStore(({ activities, state, initialState }) =>
    reads.some(
      ({ name, member = '' }) =>
        name === 'state' &&
        ownField(state, member) === ownField(initialState, member) &&
        activities.some(activity => activity.kind === 'operation' && activity.fills?.includes(member)),
    ),
  );
  const saysLoading = useLasting(isFilling || isLoading(reads, evalCtx), LOADING_DELAY_MS);
  const reason = loadErrorOf(reads, evalCtx);
  const text = saysLoading ? t('loading') : children;
  return <p className={`appear-late ${className}`}>{reason === undefined ? text : <LoadError reason={reason} />}</p>;
}
