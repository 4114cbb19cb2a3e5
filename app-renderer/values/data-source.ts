import { useMemo, useRef } from 'react';
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import { type ContextRead, contextReadsOf } from '#platform/dsl/expression/references.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { keepEqualRows } from '#platform/runtime/queries/keep-equal-rows.ts';
import { useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';
import { isWithin, pathsIn } from '#platform/runtime/state/paths.ts';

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

interface LoadStatus {
  readonly isLoading: boolean;
  /** Why a collection or a query could not be loaded. */
  readonly error: string | undefined;
}

/**
 * What a component says about missing data follows one rule: it is loading while a fetch runs for whose result the user
 * waits. That is the first one, or one with new params, but none that a write, a tick or the passing time repeats.
 */
export function useLoadStatus(template: string, evalCtx: EvalContext): LoadStatus {
  const reads = useMemo(() => contextReadsOf(template), [template]);
  const isFilling = useRuntimeStore(({ activities }) =>
    activities.some(
      activity => activity.kind === 'operation' && activity.fills?.some(path => readsState(template, path)),
    ),
  );
  return { isLoading: isFilling || isLoading(reads, evalCtx), error: loadErrorOf(reads, evalCtx) };
}

/** Whether a template reads the state at a path, or something in it. */
const readsState = (template: string, path: string): boolean =>
  pathsIn(template).some(read => isWithin(read, `state.${path}`));

/** Whether a collection or a query among these reads is loading. */
export const isLoading = (reads: readonly ContextRead[], evalCtx: EvalContext): boolean =>
  reads.some(({ name, member = '' }) => accessorOf(name, evalCtx)?.isLoading?.(member));

/** Why one of these reads has no data: a collection or a query could not be loaded. */
export const loadErrorOf = (reads: readonly ContextRead[], evalCtx: EvalContext): string | undefined =>
  reads.map(({ name, member = '' }) => accessorOf(name, evalCtx)?.errorOf?.(member)).find(error => error !== undefined);

function accessorOf(name: ContextRead['name'], { collection, query }: EvalContext): AccessorRecord | undefined {
  const data = name === 'collection' ? collection : name === 'query' && query;
  return data instanceof AccessorRecord ? data : undefined;
}

/**
 * Expressions see a collection as empty until it is loaded. After an evaluation in the returned context, `isCertain`
 * tells whether it has read only loaded ones.
 */
export function trackUnloaded(evalCtx: EvalContext): { tracked: EvalContext; isCertain: () => boolean } {
  const { collection } = evalCtx;
  const peek = collection instanceof AccessorRecord && collection.peek;
  if (!peek) return { tracked: evalCtx, isCertain: () => true };
  let certain = true;
  const read = (name: string) => {
    certain &&= peek(name) !== undefined;
    return collection.read(name);
  };
  const tracked = { ...evalCtx, collection: new AccessorRecord(collection.names, read) };
  return { tracked, isCertain: () => certain };
}
