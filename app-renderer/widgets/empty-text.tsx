import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useTranslations } from 'use-intl';
import { isFetching } from '#app-renderer/values/data-source.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { contextReadsOf } from '#platform/dsl/expression/references.ts';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';

interface EmptyTextProps {
  /** The template that gave no data. */
  readonly source: string;
  readonly evalCtx: EvalContext;
  readonly className?: string;
  readonly children: ReactNode;
}

/** What a component without data says: the given text, or that the data is still being loaded. */
export function EmptyText({ source, evalCtx, className = '', children }: EmptyTextProps): ReactNode {
  const t = useTranslations('runtime');
  const reads = useMemo(() => contextReadsOf(source), [source]);
  const isFilling = useRuntimeStore(({ activities }) =>
    activities.some(
      activity =>
        activity.kind === 'operation' &&
        reads.some(({ name, member = '' }) => name === 'state' && activity.fills?.includes(member)),
    ),
  );
  const isLoading = useLasting(isFilling || isFetching(reads, evalCtx));
  return <p className={`appear-late ${className}`}>{isLoading ? t('loading') : children}</p>;
}

/** As long as `appear-late` hides a new text. */
const LASTING_MS = 200;

/** Whether `value` has been true for a while, so that the short fetches of a polling app don't flash. */
function useLasting(value: boolean): boolean {
  const [lasts, setLasts] = useState(false);
  useEffect(() => {
    if (!value) return;
    const timer = setTimeout(() => setLasts(true), LASTING_MS);
    return () => {
      clearTimeout(timer);
      setLasts(false);
    };
  }, [value]);
  return value && lasts;
}
