import {
  type ColumnDef,
  getCoreRowModel,
  getPaginationRowModel,
  getSortedRowModel,
  type Table,
  useReactTable,
} from '@tanstack/react-table';
import { useMemo, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { type ListItem, listItems } from '#app-renderer/values/list-items.ts';
import { ownField } from '#base/records.ts';
import { isRowAuditKey } from '#platform/dsl/document/data.ts';
import { sortKeys } from './sort-keys.ts';

export type TableNode = ComponentRendererProps<'Table'>['node'];
export type TableColumn = NonNullable<TableNode['columns']>[number];

export interface RowModel {
  readonly table: Table<ListItem>;
  /** Keeps its identity until the columns themselves change. */
  readonly columns: readonly TableColumn[];
}

/** Sorting, paging and column widths. The library returns to the first page whenever `rows` is a new array. */
export function useRowModel(node: TableNode, rows: readonly unknown[]): RowModel {
  const { defaultSort, pageSize, resizableColumns = false } = node;
  const items = useMemo(() => listItems(rows, undefined) as ListItem[], [rows]);
  const columns = useColumns(node.columns, items[0]?.value);
  const columnDefs = useMemo(() => defineColumns(columns, items), [columns, items]);

  const initialSorting = defaultSort ? [{ id: columnId(defaultSort.field), desc: defaultSort.dir === 'desc' }] : [];
  const [sorting, setSorting] = useState(initialSorting);
  const [appliedDefault, setAppliedDefault] = useState(defaultSort);
  if (appliedDefault?.field !== defaultSort?.field || appliedDefault?.dir !== defaultSort?.dir) {
    setAppliedDefault(defaultSort);
    setSorting(initialSorting);
  }

  const [{ pageIndex }, setPagination] = useState({ pageIndex: 0, pageSize: 0 });
  const pagination = useMemo(() => ({ pageIndex, pageSize: pageSize ?? 0 }), [pageIndex, pageSize]);

  const table = useReactTable({
    data: items,
    columns: columnDefs,
    state: { sorting, pagination },
    onSortingChange: setSorting,
    onPaginationChange: setPagination,
    manualPagination: pageSize === undefined,
    enableColumnResizing: resizableColumns,
    columnResizeMode: 'onChange',
    getCoreRowModel: getCoreRowModel(),
    getSortedRowModel: getSortedRowModel(),
    getPaginationRowModel: getPaginationRowModel(),
  });
  return { table, columns };
}

function useColumns(listed: TableNode['columns'], firstRow: object = {}): readonly TableColumn[] {
  const fields = JSON.stringify(Object.keys(firstRow).filter(key => !isRowAuditKey(key)));
  const inferred = useMemo(() => (JSON.parse(fields) as string[]).map(field => ({ field })), [fields]);
  return listed?.length ? listed : inferred;
}

/** Prefixed, since the library uses ids as keys of plain objects, and a field may be named "constructor". */
const columnId = (field: string): string => `field:${field}`;

function defineColumns(columns: readonly TableColumn[], items: readonly ListItem[]): ColumnDef<ListItem>[] {
  return columns.map(({ field, label = field, width }, index) => {
    const isRepeat = columns.findIndex(other => other.field === field) < index;
    // Not `accessorKey`, which would read a field with a dot as a path.
    const accessorFn = ({ value }: ListItem) => ownField(value, field);
    let keys: ReturnType<typeof sortKeys> | undefined;
    return {
      id: isRepeat ? `repeat:${index}` : columnId(field),
      header: label,
      accessorFn,
      ...(width !== undefined && { size: width }),
      sortUndefined: false,
      sortingFn(rowA, rowB) {
        keys ??= sortKeys(items.map(accessorFn));
        const [a = 0, b = 0] = [keys[rowA.index], keys[rowB.index]];
        return a === b ? 0 : a < b ? -1 : 1;
      },
    };
  });
}
