// The entry to everything that needs the table library, which is loaded when an app first shows a table.
import type { Table } from '@tanstack/react-table';
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import type { ListItem } from '#app-renderer/values/list-items.ts';
import { BatchedItems } from '#app-renderer/widgets/batched-items.tsx';
import { DATA_SURFACE, NoData } from '#app-renderer/widgets/no-data.tsx';
import { ownField } from '#base/records.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { TableHead } from './table-head.tsx';
import { type RowHandlers, TableRow } from './table-row.tsx';
import { useRowModel } from './use-row-model.ts';
import { useSelection } from './use-selection.ts';

interface DataTableProps extends ComponentRendererProps<'Table'> {
  readonly rows: readonly unknown[];
}

export function DataTable(props: DataTableProps): ReactNode {
  const { node, rows, evalCtx, dispatch } = props;
  const { density, pageSize, onRowClick, rowActions = [] } = node;
  const { table, columns } = useRowModel(node, rows);
  const selection = useSelection(props);
  const [activeRowId, setActiveRowId] = useState<string>();

  const currentHandlers: RowHandlers = {
    run: (row, actions) => dispatch(actions, { ...evalCtx, this: row }),
    select: (row, selected) => selection?.set([row], selected),
    click(row, rowId) {
      setActiveRowId(rowId);
      dispatch(onRowClick, { ...evalCtx, this: row });
    },
  };
  const handlers = useRef(currentHandlers);
  useLayoutEffect(() => {
    handlers.current = currentHandlers;
  });

  const pageRows = table.getRowModel().rows;
  const items = useMemo(() => pageRows.map(({ original, index }) => ({ ...original, sourceIndex: index })), [pageRows]);
  if (rows.length === 0) return <NoData className="kivo-table-empty p-6" />;

  // ARIA counts from 1, and the header is a row too.
  const firstAriaRowIndex = table.getState().pagination.pageIndex * (pageSize ?? 0) + 2;
  const renderRow = ({ key, value: row, sourceIndex }: (typeof items)[number], index: number) => {
    const rowId = toDisplayText(ownField(row, '_id') ?? sourceIndex);
    return (
      <TableRow
        key={key}
        node={node}
        columns={columns}
        row={row}
        rowId={rowId}
        ariaRowIndex={firstAriaRowIndex + index}
        selected={selection?.has(row)}
        active={rowId === activeRowId}
        actionLabels={rowActions.map(({ label }) => toDisplayText(interpolate(label, { ...evalCtx, this: row })))}
        handlers={handlers}
      />
    );
  };
  return (
    <div className={`kivo-table overflow-hidden ${DATA_SURFACE}`}>
      <div className="overflow-x-auto">
        <table
          aria-rowcount={rows.length + 1}
          className={`w-full text-foreground ${density === 'compact' ? 'text-[12.5px]' : 'text-sm'}`}
        >
          <TableHead node={node} table={table} selection={selection} />
          <tbody>
            <BatchedItems items={items} spacer="tr">
              {renderRow}
            </BatchedItems>
          </tbody>
        </table>
      </div>
      {pageSize !== undefined && rows.length > pageSize && <Pager table={table} />}
    </div>
  );
}

const PAGER_BUTTON =
  'h-7 rounded-md border border-border px-2 text-foreground enabled:hover:bg-accent disabled:opacity-50';

function Pager({ table }: { readonly table: Table<ListItem> }): ReactNode {
  const t = useTranslations('runtime.pagination');
  const position = { current: table.getState().pagination.pageIndex + 1, total: table.getPageCount() };
  return (
    <div className="kivo-table-pager flex items-center gap-1.5 border-border border-t px-3 py-2 text-muted-foreground text-xs">
      <span role="status" className="mr-auto tabular-nums">
        {t('pageOf', position)} · {table.getRowCount()} {t('rows')}
      </span>
      <button
        type="button"
        disabled={!table.getCanPreviousPage()}
        onClick={table.previousPage}
        className={PAGER_BUTTON}
      >
        {t('prev')}
      </button>
      <button type="button" disabled={!table.getCanNextPage()} onClick={table.nextPage} className={PAGER_BUTTON}>
        {t('next')}
      </button>
    </div>
  );
}
