import type { TableNode } from './use-row-model.ts';

export const cellPadding = ({ density }: TableNode): string => (density === 'compact' ? 'px-2 py-1' : 'px-3 py-2');

export const hasFixedColumns = ({ resizableColumns, columns = [] }: TableNode): boolean =>
  resizableColumns === true || columns.some(({ width }) => width !== undefined);

/**
 * Keeps a cell's text from widening its column. `table-layout: fixed` would too, but can't fit the column of row
 * actions to its buttons.
 */
export const FIXED_CELL = 'max-w-0 truncate';

export const SELECT_CELL = 'w-8 min-w-8 pl-3';
export const SELECT_BOX = 'block size-3.5 accent-primary';
export const ACTIONS_CELL = 'w-px whitespace-nowrap text-right';
