/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

/**
 * Drops the second click of a double click if the first one has put another control under the pointer, such as the next
 * row's "Delete". Nor does that control get the focus, or the next key would press it.
 */
export function guardDoubleClicks(): void {
  const countPress = countPresses();
  let clicks = 1;
  // What the first click was on. Undefined if that was in another window.
  let pressed: Element | null | undefined;
  let rows: Element | null | undefined;
  let rowCount = 0;
  const isOther = (control: Element | null) => {
    // Whoever clicks a third time goes through the rows.
    if (clicks > 2 && rows && rowsAround(control) === rows) return false;
    // When a row without an id is deleted, its elements go on to show the next one. But then there are fewer of them.
    return control !== pressed || countRows(rows) < rowCount;
  };
  window.addEventListener('blur', () => {
    pressed = rows = undefined;
  });
  window.addEventListener(
    'mousedown',
    event => {
      const control = controlAt(event);
      clicks = countPress(event);
      if (clicks > 1) {
        if (isOther(control)) drop(event);
        return;
      }
      pressed = control;
      rows = rowsAround(control);
      rowCount = countRows(rows);
    },
    true,
  );
  window.addEventListener(
    'click',
    event => {
      // Keys and scripts click with a `detail` of 0.
      if (event.detail === 0 || clicks === 1) return;
      const control = controlAt(event);
      if (isOther(control) || control?.matches(ONCE)) drop(event);
    },
    true,
  );
}

function drop(event: MouseEvent): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

const LAST_PRESS = 'kivo:last-press';
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 5;

/**
 * Returns a function that counts fast clicks at one place, of which the first may have been in another window. Chromium's
 * `detail` counts those of each window, and only to three.
 */
function countPresses(): (press: MouseEvent) => number {
  const page = Math.random();
  return ({ detail, screenX, screenY, timeStamp }) => {
    const at = performance.timeOrigin + timeStamp;
    const last = JSON.parse(localStorage.getItem(LAST_PRESS) ?? '{}');
    const isNear =
      Math.abs(at - last.at) < DOUBLE_CLICK_MS &&
      Math.hypot(last.screenX - screenX, last.screenY - screenY) < DOUBLE_CLICK_PX;
    const goesOn = detail > 1 || (isNear && (last.page !== page || last.detail === 3));
    const clicks = goesOn ? last.clicks + 1 : 1;
    localStorage.setItem(LAST_PRESS, JSON.stringify({ page, detail, clicks, at, screenX, screenY }));
    return clicks;
  };
}

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}

const rowsAround = (control: Element | null) => control?.closest('li, tr')?.parentElement;

/** Includes those on other pages of a table. */
const countRows = (rows: Element | null | undefined): number =>
  Number(rows?.closest('table')?.ariaRowCount ?? rows?.childElementCount ?? 0);
