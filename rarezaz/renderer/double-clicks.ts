/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

/**
 * Drops the second click of a double click if the first one has put another control under the pointer, such as the next
 * row's "Delete". Nor does that control get the focus, or the next key would press it.
 */
export function guardDoubleClicks(): void {
  const findFirstPress = followPresses();
  let firstPress: ReturnType<typeof findFirstPress>;
  let pressed: Element | null = null;
  let rowCount = 0;
  let isDropped = false;
  const isOther = (control: Element | null) => control !== pressed || countRows(control) < rowCount;
  window.addEventListener(
    'mousedown',
    event => {
      const control = controlAt(event);
      firstPress = findFirstPress(event);
      isDropped = firstPress === 'elsewhere' || (firstPress === 'here' && isOther(control));
      if (event.detail === 1) {
        pressed = control;
        rowCount = countRows(control);
      }
      if (isDropped) drop(event);
    },
    true,
  );
  window.addEventListener(
    'click',
    event => {
      // Keys and scripts click with a `detail` of 0.
      if (event.detail === 0 || !firstPress) return;
      const control = controlAt(event);
      if (isDropped || isOther(control) || control?.matches(ONCE)) drop(event);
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
 * Returns a function that recognizes the second press of a double click, and tells in which window the first one was: that
 * may have brought this window under the pointer. Chromium's `detail` counts the clicks of each window, and only to three.
 */
function followPresses(): (press: MouseEvent) => 'here' | 'elsewhere' | undefined {
  const page = Math.random();
  return ({ detail, screenX, screenY, timeStamp }) => {
    const at = performance.timeOrigin + timeStamp;
    const last = JSON.parse(localStorage.getItem(LAST_PRESS) ?? '{}');
    localStorage.setItem(LAST_PRESS, JSON.stringify({ page, detail, at, screenX, screenY }));
    const isNear =
      Math.abs(at - last.at) < DOUBLE_CLICK_MS &&
      Math.hypot(last.screenX - screenX, last.screenY - screenY) < DOUBLE_CLICK_PX;
    if (last.page !== page) return isNear ? 'elsewhere' : undefined;
    return detail > 1 || (last.detail === 3 && isNear) ? 'here' : undefined;
  };
}

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}

/** When a row without an id is deleted, its elements go on to show the next row. But then there are fewer of them. */
const countRows = (control: Element | null): number =>
  control?.closest('li, tr')?.parentElement?.childElementCount ?? 0;
