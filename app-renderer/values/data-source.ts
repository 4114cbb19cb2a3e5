import { useRef } from 'react';
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import type { ContextRead } from '#platform/dsl/expression/references.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { keepEqualRows } from '#platform/runtime/queries/keep-equal-rows.ts';

/** Evaluates a node's `source`. Anything but an array counts as empty. */
export function readList(source: string | undefined, evalCtx: EvalContext): readonly unknown[] {
  const data = interpolate(source, evalCtx);
  return Array.isArray(data) ? data : [];
}

/** Like `readList`, but returns the previous array while the data is equal. Filters build a new one at every render. */
export function useStableList(source: string, evalCtx: EvalContext): readonly unknown[] {
  const evaluated = readList(source, evalCtx);
  const cache = useRef({ evaluated, stable: evaluated });
  if (cache.current.evaluated !== evaluated) {
    cache.current = { evaluated, stable: keepEqualRows(cache.current.stable, evaluated) };
  }
  return cache.current.stable;
}

/** Whether some of these reads are being fetched. With `first`, only those that have no earlier data to show. */
export function isFetching(
  reads: readonly ContextRead[],
  { collection, query }: EvalContext,
  { first = false } = {},
): boolean {
  return reads.some(({ name, member = '' }) => {
    const data = name === 'collection' ? collection : name === 'query' && query;
    if (!(data instanceof AccessorRecord && data.isFetching?.(member))) return false;
    return !first || data.peek?.(member) === undefined;
  });
}
