import type { KeyboardEvent } from 'react';

/**
 * The `onKeyDown` handler of everything in which the arrow keys move: lists, tables and menus. Its children are the
 * rows, and their controls have a `tabIndex`.
 */
export function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: list, target } = event;
  if (event.ctrlKey || event.altKey || event.metaKey) return;
  const rows = [...list.children];
  const at = rows.findIndex(row => row.contains(target as Node));
  const controls = controlsIn(rows[at]);
  // -1 while the list itself has the focus.
  const column = controls.indexOf(target as HTMLElement);
  const [above, below] = [rows.slice(0, Math.max(at, 0)).reverse(), rows.slice(at + 1)];
  const wraps = list.role === 'menu';
  const moves: Readonly<Record<string, () => HTMLElement | undefined>> = {
    ArrowLeft: () => controls[column - 1],
    ArrowRight: () => controls[column + 1],
    ArrowUp: () => controlAt(column, wraps ? [...above, ...below.reverse()] : above),
    ArrowDown: () => controlAt(column, wraps ? [...below, ...above.reverse()] : below),
    Home: () => controlAt(column, rows),
    End: () => controlAt(column, rows.reverse()),
  };
  const next = moves[key]?.();
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** The control in a column of the first row that has controls: some rows are headings or spacers. */
export function controlAt(column: number, rows: readonly Element[]): HTMLElement | undefined {
  for (const row of rows) {
    const controls = controlsIn(row);
    if (controls.length > 0) return controls[Math.max(column, 0)] ?? controls.at(-1);
  }
  return undefined;
}

/** A row may itself be a control. */
export const controlsIn = (row: Element | undefined): HTMLElement[] =>
  [row, ...(row?.querySelectorAll('[tabindex]') ?? [])].filter(
    (each): each is HTMLElement => each instanceof HTMLElement && each.matches('[tabindex]:not(:disabled)'),
  );
