import { useMemo } from 'react';
import { isPlainRecord, ownField } from '#base/records.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { readList } from './data-source.ts';

/** An option of a select-like input. Values are compared as strings. */
export interface Option {
  readonly value: string;
  readonly label: string;
}

export function normalizeOption(entry: unknown): Option {
  if (!isPlainRecord(entry)) return { value: toDisplayText(entry), label: toDisplayText(entry) };
  const value = toDisplayText(ownField(entry, 'value'));
  return { value, label: toDisplayText(ownField(entry, 'label') ?? value) };
}

interface OptionSource {
  readonly options?: readonly unknown[] | undefined;
  readonly source?: string | undefined;
}

/** A node's static `options` or, if it has none, those from its `source`. */
export function useOptions({ options, source }: OptionSource, evalCtx: EvalContext): readonly Option[] {
  return useMemo(
    () => (options?.length ? options : readList(source, evalCtx)).map(normalizeOption),
    [options, source, evalCtx],
  );
}
