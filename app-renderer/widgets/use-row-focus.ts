import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * Rows without an id are told apart by their position. After a removal, the button that was pressed belongs to the next
 * row, and must lose the focus: another key would remove that row, too.
 */
export function useRowFocus(list: RefObject<HTMLElement | null>, rowCount: number, hasIds: boolean): void {
  const previousCount = useRef(rowCount);
  useLayoutEffect(() => {
    const focused = document.activeElement;
    const isRemoval = rowCount < previousCount.current && !hasIds;
    previousCount.current = rowCount;
    if (isRemoval && focused instanceof HTMLButtonElement && list.current?.contains(focused)) focused.blur();
  }, [list, rowCount, hasIds]);
}
