import { useRef } from 'react';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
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
