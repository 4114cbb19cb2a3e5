import { type FocusEvent, type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from 'react';
import { controlAt, controlsIn, moveByKey } from '../move-by-key.ts';

interface RovingFocusProps<List extends HTMLElement> {
  readonly ref: RefObject<List | null>;
  onKeyDown(event: KeyboardEvent<List>): void;
  onFocus(event: FocusEvent<List>): void;
  onBlur(event: FocusEvent<List>): void;
}

/**
 * Makes the controls in an element's rows one Tab stop, within which the arrow keys move. Give each control
 * `tabIndex={-1}`. The hook sets it to 0 on one of them, and React leaves an attribute alone whose prop stays the same.
 *
 * @param entry Selects the control at which Tab enters. By default, it is the last one that had the focus.
 */
export function useRovingFocus<List extends HTMLElement>(entry?: string): RovingFocusProps<List> {
  const ref = useRef<List>(null);
  /** Where the Tab stop is. If its row is removed, the next row takes over. */
  const place = useRef({ row: 0, column: 0 });
  const hasBeenFocused = useRef(false);
  const lastEntry = useRef<HTMLElement>(null);

  function setTabStop(list: List, control: HTMLElement | undefined): void {
    const rows = [...list.children];
    const row = rows.findIndex(each => each.contains(control ?? null));
    if (!control || row < 0) return;
    for (const previous of list.querySelectorAll<HTMLElement>('[tabindex="0"]')) previous.tabIndex = -1;
    control.tabIndex = 0;
    place.current = { row, column: controlsIn(rows[row]).indexOf(control) };
  }

  function chooseTabStop(list: List): void {
    const find = (selector: string) => list.querySelector<HTMLElement>(selector) ?? undefined;
    const { row, column } = place.current;
    const rows = [...list.children];
    const entered = entry && !list.contains(document.activeElement) ? find(entry) : undefined;
    // Before that, the Tab stop must stay on the first row, even if sorting moves the row that had it.
    const latest = hasBeenFocused.current ? find('[tabindex="0"]') : undefined;
    const inPlace = () => controlAt(column, rows.slice(row)) ?? controlAt(column, rows.slice(0, row).reverse());
    setTabStop(list, entered ?? latest ?? inPlace());
  }

  // No dependency array: any render may have removed the Tab stop.
  useLayoutEffect(() => {
    if (!ref.current) return;
    chooseTabStop(ref.current);
    if (!entry) return;
    // When the app selects another control, the focus stays on the selected one.
    const wasAtEntry = document.activeElement === lastEntry.current;
    lastEntry.current = ref.current.querySelector<HTMLElement>(entry);
    if (wasAtEntry) lastEntry.current?.focus();
  });

  return {
    ref,
    onFocus({ currentTarget: list, target }) {
      hasBeenFocused.current = true;
      setTabStop(list, target);
    },
    onBlur({ currentTarget: list, relatedTarget }) {
      if (!list.contains(relatedTarget)) chooseTabStop(list);
    },
    onKeyDown: moveByKey,
  };
}
