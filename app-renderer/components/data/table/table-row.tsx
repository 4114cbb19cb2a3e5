/*
 * Renders one record as a table row: a check box if the table has a selection, a cell for each
 * column, and the row actions. The row keeps no state; clicks, ticks and actions go out through
 * the `handlers` ref together with the record, and the selected and active marks come in as props.
 * `memo` skips a row while `areEqual` finds its props unchanged, so what a row shows must depend
 * on props or hooks. Events of the inner controls bubble, so both the check box cell and
 * `clickByKey` keep them from counting as row clicks.
 */
import { type KeyboardEvent, memo, type ReactNode, type RefObject } from 'react';
import { useTranslations } from 'use-intl';
import { useRarezazTarget } from '#app-renderer/host/rarezaz-target.ts';
import { fieldText } from '#app-renderer/values/format-field-value.ts';
import { CELL_TEXT } from '#app-renderer/widgets/cell-text.ts';
import { ownField } from '#base/records.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { ACTIONS_CELL, cellPadding, FIXED_CELL, hasFixedColumns, SELECT_BOX, SELECT_CELL } from './cell-classes.ts';
import { TableRowActionButton } from './row-action-button.tsx';
import type { TableColumn, TableNode } from './use-row-model.ts';

/**
 * One set serves many rows, so each method is told which record it is for.
 */
export interface RowHandlers {
  click(row: object, rowId: string): void;
  select(row: object, selected: boolean): void;
  run(row: object, actions: ActionList): Promise<void>;
}

interface TableRowProps {
  readonly node: TableNode;
  readonly columns: readonly TableColumn[];
  /**
   * Compared by identity, so an edited record must arrive as a new object, or the row keeps its
   * old cells.
   */
  readonly row: object;
  readonly rowId: string;
  /**
   * Counts the header as 1, so the first record of the table has 2.
   */
  readonly ariaRowIndex: number;
  /** Undefined in a table without a selection. */
  readonly selected: boolean | undefined;
  readonly active: boolean;
  /**
   * Matched with the node's `rowActions` by position.
   */
  readonly actionLabels: readonly string[];
  /** A ref, so that new handlers don't re-render every row. */
  readonly handlers: RefObject<RowHandlers>;
}

// Translucent, so that they suit light and dark themes alike.
const TINTS = {
  default: undefined,
  success: 'bg-success/10 hover:bg-success/20',
  warning: 'bg-warning/12 hover:bg-warning/22',
  destructive: 'bg-destructive/10 hover:bg-destructive/15',
  info: 'bg-info/10 hover:bg-info/20',
};

export const TableRow = memo(function TableRow(props: TableRowProps): ReactNode {
  const { node, columns, row, rowId, ariaRowIndex, selected, active, actionLabels, handlers } = props;
  const { rowTone, onRowClick, rowActions = [] } = node;
  const t = useTranslations('runtime.table');
  // Elsewhere a row still gets its tint, but neither of the two data attributes.
  const isDesktopApp = useRarezazTarget() !== null;
  // The field's value as text picks a tone from the map, and the tone picks the classes: `late:
  // true` with `{ true: 'warning' }` gives the warning tint. A value that the map lacks falls back
  // to `default`, which has no tint.
  const tint = rowTone && TINTS[ownField(rowTone.map, toDisplayText(ownField(row, rowTone.field))) ?? 'default'];
  // A selected row loses its tint to the selection's colour, but `data-toned` goes by `tint` and
  // remains.
  const background = selected ? 'bg-primary/10 hover:bg-primary/15' : (tint ?? 'hover:bg-muted/20');
  const fixed = hasFixedColumns(node);
  const cellClass = `${cellPadding(node)} ${fixed ? FIXED_CELL : ''}`;

  // Used for the cells and for names: all texts joined name a clickable row, and the first one
  // tells apart the check boxes and actions of different rows.
  const texts = columns.map(({ field }) => fieldText(ownField(row, field)));
  // Reads the ref at the time of the click, so a row that skipped renders still calls the latest
  // handlers.
  const click = () => handlers.current.click(row, rowId);
  const clickByKey = (event: KeyboardEvent) => {
    // Without the target check, Space on the check box or Enter on an action would also click the
    // row.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Keeps Space from scrolling the page. This comes before the check for repeats, so that a held
    // key doesn't scroll either, though it clicks just once.
    event.preventDefault();
    if (!event.repeat) click();
  };
  return (
    <tr
      aria-rowindex={ariaRowIndex}
      aria-selected={selected}
      data-active={(isDesktopApp && active) || undefined}
      data-toned={(isDesktopApp && tint !== undefined) || undefined}
      // The content would name the row after its controls too.
      {...(onRowClick && { 'aria-label': texts.join(', '), tabIndex: -1, onClick: click, onKeyDown: clickByKey })}
      className={`group/row border-border border-t -outline-offset-2 ${background} ${onRowClick ? 'cursor-pointer' : ''}`}
    >
      {selected !== undefined && (
        // biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks from reaching the row
        <td className={SELECT_CELL} onClick={event => event.stopPropagation()}>
          <input
            type="checkbox"
            tabIndex={-1}
            aria-label={t('selectRow')}
            aria-description={texts[0]}
            checked={selected}
            onChange={() => handlers.current.select(row, !selected)}
            className={SELECT_BOX}
          />
        </td>
      )}
      {texts.map((text, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a document may list a field twice
        <td key={index} className={cellClass}>
          {fixed ? text : <div className={CELL_TEXT}>{text}</div>}
        </td>
      ))}
      {rowActions.length > 0 && (
        <td className={`${ACTIONS_CELL} ${node.density === 'compact' ? 'px-2' : 'px-3 py-1'}`}>
          <div className="flex justify-end gap-1.5 group-focus-within/row:opacity-100 group-hover/row:opacity-100 md:opacity-0">
            {rowActions.map((action, index) => (
              <TableRowActionButton
                // biome-ignore lint/suspicious/noArrayIndexKey: the actions are fixed by the document
                key={index}
                action={action}
                label={actionLabels[index]}
                rowName={texts[0]}
                run={() => handlers.current.run(row, action.onClick)}
              />
            ))}
          </div>
        </td>
      )}
    </tr>
  );
}, areEqual);

/**
 * `actionLabels` is taken out because a new array with the same labels should not cause a render.
 * The other props are compared by identity, so a `node` or `columns` rebuilt at every render would
 * defeat the `memo`.
 */
function areEqual({ actionLabels, ...previous }: TableRowProps, next: TableRowProps): boolean {
  return (
    Object.entries(previous).every(([name, value]) => value === next[name as keyof TableRowProps]) &&
    actionLabels.every((label, index) => label === next.actionLabels[index])
  );
}
