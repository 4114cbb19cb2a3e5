import { useMemo } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBinding } from '#app-renderer/context/use-binding.ts';
import { ownField } from '#base/records.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

export interface Selection {
  has(row: object): boolean;
  set(rows: readonly object[], selected: boolean): void;
}

/** The selected rows, kept in the session state as a list of their keys. Undefined for a table without a selection. */
export function useSelection({ node, evalCtx, dispatch }: ComponentRendererProps<'Table'>): Selection | undefined {
  const { selection } = node;
  const { value, write } = useBinding({ node: { bindTo: selection?.bindTo }, evalCtx, dispatch });
  const keys = useMemo(() => new Set(Array.isArray(value) ? value.map(toDisplayText) : []), [value]);
  if (!selection) return undefined;
  // Rows of collections have `_id` and no `id`.
  const keyOf = (row: object) =>
    toDisplayText(
      selection.key === undefined ? (ownField(row, 'id') ?? ownField(row, '_id')) : ownField(row, selection.key),
    );
  return {
    has: row => keys.has(keyOf(row)),
    set(rows, selected) {
      const changed = new Set(rows.map(keyOf));
      write([...(selected ? keys.union(changed) : keys.difference(changed))]);
    },
  };
}
