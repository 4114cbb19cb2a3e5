import { type ColumnDef, getCoreRowModel, type Header, type SortingState, useReactTable } from '@tanstack/react-table';
import { useMemo, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { usePageScope } from '#app-renderer/context/page-scope.ts';
import { type ListItem, listItems } from '#app-renderer/values/list-items.ts';
import { clamp } from '#base/clamp.ts';
import { ownField } from '#base/records.ts';
import { isRowAuditKey } from '#platform/dsl/document/data.ts';
import { sortRows } from './sort-rows.ts';

export type TableNode = ComponentRendererProps<'Table'>['node'];
export type TableColumn = NonNullable<TableNode['columns']>[number];
export type TableHeader = Header<object, unknown>;

export interface RowItem extends ListItem {
  readonly sourceIndex: number;
}

export interface RowModel {
  /** Keeps its identity until the columns themselves change. */
  readonly columns: readonly TableColumn[];
  readonly headers: readonly TableHeader[];
  /** The rows of the current page, sorted. */
  readonly pageRows: readonly RowItem[];
  readonly pageIndex: number;
  goToPage(index: number): void;
}

const NO_ROWS: object[] = [];

/**
 * Columns, sorting and paging. The library keeps the sort order and the column widths but gets no rows: its row objects
 * take hundreds of milliseconds to build and sort for 10,000.
 */
export function useRowModel(node: TableNode, rows: readonly unknown[]): RowModel {
  const { pageSize, resizableColumns = false } = node;
  const { locale } = usePageScope();
  const items = useMemo(
    () => listItems(rows, undefined).map(({ key, value }, sourceIndex) => ({ key, value, sourceIndex })),
    [rows],
  );
  const firstRow = items[0]?.value;
  const columns = useColumns(node.columns, firstRow);
  const [sorting, setSorting] = useSorting(node.defaultSort);
  const table = useReactTable({
    data: NO_ROWS,
    columns: useMemo(() => defineColumns(columns, firstRow), [columns, firstRow]),
    state: { sorting },
    onSortingChange: setSorting,
    manualSorting: true,
    manualPagination: true,
    enableColumnResizing: resizableColumns,
    columnResizeMode: 'onChange',
    getCoreRowModel: getCoreRowModel(),
  });

  const sorted = useMemo(() => {
    const criteria = sorting.map(({ id, desc }) => ({ field: id.replace(/^\d+:/, ''), descending: desc }));
    return sortRows(items, criteria, locale);
  }, [items, sorting, locale]);

  const [pageIndex, goToPage] = usePageIndex(items, sorting, pageSize);
  const pageRows = useMemo(
    () => (pageSize ? sorted.slice(pageIndex * pageSize, (pageIndex + 1) * pageSize) : sorted),
    [sorted, pageIndex, pageSize],
  );
  return { columns, headers: table.getFlatHeaders(), pageRows, pageIndex, goToPage };
}

/** Editing, adding or deleting some rows keeps the page. A new order or another list leads back to the first one. */
function usePageIndex(items: readonly RowItem[], sorting: SortingState, pageSize = 0) {
  const [page, setPage] = useState({ items, sorting, pageSize, index: 0 });
  const goToPage = (index: number) => setPage({ items, sorting, pageSize, index });
  if (page.sorting !== sorting || page.pageSize !== pageSize) {
    goToPage(0);
  } else if (page.items !== items) {
    // If more than a page of rows came or went, a filter has changed.
    const stays = page.index > 0 && keysOf(items).symmetricDifference(keysOf(page.items)).size <= pageSize;
    goToPage(stays ? clamp(Math.ceil(items.length / pageSize) - 1, 0, page.index) : 0);
  }
  return [page.index, goToPage] as const;
}

const keysOf = (items: readonly RowItem[]) => new Set(items.map(({ key }) => key));

function useColumns(listed: TableNode['columns'], firstRow: object = {}): readonly TableColumn[] {
  // As text, so that another first row with the same fields gives the same array.
  const fields = JSON.stringify(Object.keys(firstRow).filter(key => !isRowAuditKey(key)));
  const inferred = useMemo(() => (JSON.parse(fields) as string[]).map(field => ({ field })), [fields]);
  return listed?.length ? listed : inferred;
}

/** The sort order, which is reset whenever the default's field or direction changes. */
function useSorting(defaultSort: TableNode['defaultSort']) {
  const initial: SortingState = defaultSort
    ? [{ id: columnId(defaultSort.field), desc: defaultSort.dir === 'desc' }]
    : [];
  const [sorting, setSorting] = useState(initial);
  const [applied, setApplied] = useState(defaultSort);
  if (applied?.field !== defaultSort?.field || applied?.dir !== defaultSort?.dir) {
    setApplied(defaultSort);
    setSorting(initial);
  }
  return [sorting, setSorting] as const;
}

/**
 * Prefixed, since the library uses ids as keys of plain objects, and a field may be named "constructor". A document may
 * list a field several times, but ids must be unique.
 */
const columnId = (field: string, earlier = 0): string => `${earlier}:${field}`;

const defineColumns = (columns: readonly TableColumn[], firstRow: object = {}): ColumnDef<object>[] =>
  columns.map(({ field, label = field, width }, index) => ({
    id: columnId(field, columns.slice(0, index).filter(column => column.field === field).length),
    header: label,
    // Not `accessorKey`, which would read a field with a dot as a path.
    accessorFn: row => ownField(row, field),
    sortDescFirst: typeof ownField(firstRow, field) !== 'string',
    ...(width !== undefined && { size: width }),
  }));
