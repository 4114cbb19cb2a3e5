import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';

/** Evaluates a node's `source`. Anything but an array counts as empty. */
export function readList(source: string | undefined, evalCtx: EvalContext): readonly unknown[] {
  const data = interpolate(source, evalCtx);
  return Array.isArray(data) ? data : [];
}
