/*
 * Renders the header row: a select-all box if there is a selection, a sortable cell for each
 * column, and a cell above the row actions if there are some. The sort order and the widths live
 * in the table that `useRowModel` builds; the cells read them through `header` and change them
 * through the library's handlers, which leads to a new render. A click anywhere in a column's cell
 * sorts, so whatever is put into that cell and has a click of its own must stop it from bubbling,
 * as the resize grip does.
 */
import type { CSSProperties, KeyboardEvent, ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { CELL_TEXT } from '#app-renderer/widgets/cell-text.ts';
import { ACTIONS_CELL, cellPadding, FIXED_CELL, hasFixedColumns, SELECT_BOX, SELECT_CELL } from './cell-classes.ts';
import type { RowModel, TableHeader, TableNode } from './use-row-model.ts';
import type { Selection } from './use-selection.ts';

interface TableHeadProps {
  readonly node: TableNode;
  readonly model: RowModel;
  readonly selection: Selection | undefined;
}

export function TableHead({ node, model, selection }: TableHeadProps): ReactNode {
  const t = useTranslations('runtime.table');
  return (
    <thead className="kivo-table-head bg-muted/40">
      <tr aria-rowindex={1}>
        {selection && (
          <th scope="col" className={SELECT_CELL}>
            <SelectAll selection={selection} rows={model.pageRows.map(row => row.value)} />
          </th>
        )}
        {model.headers.map(header => (
          <ColumnHeader key={header.id} node={node} header={header} />
        ))}
        {Boolean(node.rowActions?.length) && (
          <th scope="col" className={`relative ${ACTIONS_CELL}`}>
            <span className="sr-only">{t('actionsLabel')}</span>
          </th>
        )}
      </tr>
    </thead>
  );
}

function SelectAll({ selection, rows }: { readonly selection: Selection; readonly rows: object[] }): ReactNode {
  const t = useTranslations('runtime.table');
  // `every` is true for an empty list, so without the length check a page without rows would show
  // a ticked box. `has` is passed on its own and must work without `this`.
  const all = rows.length > 0 && rows.every(selection.has);
  // A mixed box counts as not ticked, so a click on it selects the remaining rows rather than
  // clearing the page.
  const mixed = !all && rows.some(selection.has);
  return (
    <input
      type="checkbox"
      aria-label={t('selectAll')}
      checked={all}
      ref={box => {
        // HTML has no attribute for this state, so it is set on the element. The callback is a new
        // function at each render, so React calls it again each time and the state stays current.
        if (box) box.indeterminate = mixed;
      }}
      onChange={() => selection.set(rows, !all)}
      className={SELECT_BOX}
    />
  );
}

const SORT_STATES = {
  asc: { mark: '▲', aria: 'ascending' },
  desc: { mark: '▼', aria: 'descending' },
  // The variation selector keeps emoji fonts from drawing the arrow.
  none: { mark: '↕\uFE0E', aria: undefined },
} as const;

interface HeaderProps {
  readonly header: TableHeader;
}

function ColumnHeader({ node, header }: HeaderProps & { readonly node: TableNode }): ReactNode {
  const { column } = header;
  // `getIsSorted` returns false for an unsorted column. Its undefined `aria` then leaves out the
  // `aria-sort` attribute.
  const { mark, aria } = SORT_STATES[column.getIsSorted() || 'none'];
  const fixed = hasFixedColumns(node);
  return (
    <th
      scope="col"
      aria-sort={aria}
      onClick={column.getToggleSortingHandler()}
      style={fixed ? fixedWidth(node, header) : undefined}
      className={`relative cursor-pointer select-none text-left font-medium text-muted-foreground hover:text-foreground ${cellPadding(node)} ${fixed ? FIXED_CELL : ''}`}
    >
      {/* For the keyboard. Its click bubbles to the cell. */}
      <button
        type="button"
        className="flex max-w-full cursor-[inherit] items-center gap-1 text-left [text-transform:inherit]"
      >
        <span className={fixed ? 'truncate' : CELL_TEXT}>{column.columnDef.header as string}</span>
        <span aria-hidden="true" className="text-[10px] opacity-60">
          {mark}
        </span>
      </button>
      {column.getCanResize() && <ResizeGrip header={header} />}
    </th>
  );
}

/**
 * Columns without a width share what the others leave, so that the row actions stay in view. If all have one, the last
 * takes the spare width, so that the others keep theirs and a grip stays under the pointer.
 */
function fixedWidth({ resizableColumns, columns = [] }: TableNode, header: TableHeader): CSSProperties {
  const { column } = header;
  // One flag per listed column, in the order of the headers. Resizable columns never share, as
  // each needs a size that its grip can change.
  const shares = columns.map(({ width }) => !resizableColumns && width === undefined);
  // With widths of 250, none and none, the second and third column get only this minimum and split
  // the space that is left.
  if (shares[column.getIndex()]) return { minWidth: 72 };
  const size = header.getSize();
  // With widths of 100 and 200 nobody shares, so the last column gets no width but a minimum of
  // 200, and grows into the spare space.
  return { width: column.getIsLastColumn() && !shares.includes(true) ? undefined : size, minWidth: size };
}

/**
 * In pixels for each key press.
 */
const RESIZE_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -16, ArrowRight: 16 };

function ResizeGrip({ header }: HeaderProps): ReactNode {
  const { column, table } = header.getContext();
  const startDrag = header.getResizeHandler();
  const resizeByKey = (event: KeyboardEvent) => {
    const step = RESIZE_STEPS[event.key];
    // Other keys, such as Tab, leave here before `preventDefault` and keep their usual effect.
    if (!step) return;
    event.preventDefault();
    // `getSize` keeps to the column's limits, while the stored size may lie below them after a
    // drag. Adding to `getSize` makes the first press show at once.
    table.setColumnSizing(sizes => ({ ...sizes, [column.id]: column.getSize() + step }));
  };
  return (
    <hr
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={column.columnDef.header as string}
      aria-valuenow={Math.round(column.getSize())}
      // With the pointer captured, the click that ends a drag goes to the grip, not to the sorting cell under it.
      onPointerDown={event => event.currentTarget.setPointerCapture(event.pointerId)}
      onMouseDown={startDrag}
      onTouchStart={startDrag}
      onClick={event => event.stopPropagation()}
      onKeyDown={resizeByKey}
      className={`absolute top-0 right-0 h-full w-1.5 cursor-col-resize touch-none border-0 -outline-offset-2 ${column.getIsResizing() ? 'bg-primary/60' : 'hover:bg-primary/40'}`}
    />
  );
}
