import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';

/** The list that a node's `source` yields. Whatever else it yields counts as no data. */
export function readList(source: string | undefined, evalCtx: EvalContext): readonly unknown[] {
  const data = interpolate(source, evalCtx);
  return Array.isArray(data) ? data : [];
}
