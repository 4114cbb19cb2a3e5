import { flushSync } from 'react-dom';
import { withTimeout } from '#base/with-timeout.ts';

/** As long as a usual press, and longer than most operations take. */
const MAX_WAIT_MS = 100;

let change: Promise<unknown> | undefined;

/**
 * Makes a field's change when the press that leaves it ends, just before its click. Earlier, the pressed button might move
 * away from under the pointer. If the change exchanges the pressed row of a list, the click is dropped.
 */
export function atPressEnd(field: Element, makeChange: () => Promise<void> | undefined): void {
  // From the outermost to the innermost. A form may itself be the item of a list.
  const rows = Array.from(document.querySelectorAll('[data-has-ids] > :active')).filter(row => !row.contains(field));
  // Rows without ids exchange their contents. Others may show a price that follows the choice.
  const hasIds = rows.at(-1)?.matches('[data-has-ids=true] > *');
  const text = () => (hasIds ? undefined : rows[0]?.textContent);
  const waiting = new AbortController();
  const end = () => {
    waiting.abort();
    const before = text();
    const run = flushSync(makeChange);
    if (run)
      change = withTimeout(MAX_WAIT_MS, Promise.allSettled([run]), undefined).finally(() => (change = undefined));
    if (rows.some(row => !row.isConnected) || text() !== before) dropClick();
  };
  // A finger's press has ended before the focus moves, a disabled button has no "mouseup", and a drag has neither event.
  for (const type of ['pointerup', 'mouseup', 'pointercancel'])
    window.addEventListener(type, end, { capture: true, signal: waiting.signal });
}

/** What actions wait for after such a change: it may load something that they read, such as an address to save. */
export const pendingChange = (): Promise<unknown> | undefined => change;

function dropClick(): void {
  const thisPress = new AbortController();
  const drop = (event: Event) => {
    event.stopPropagation();
    // Otherwise the browser would still tick a checkbox.
    event.preventDefault();
  };
  window.addEventListener('click', drop, { capture: true, signal: thisPress.signal });
  setTimeout(() => thisPress.abort());
}
