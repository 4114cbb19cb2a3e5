/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

/**
 * Drops the second click of a double click if the first one has put another control under the pointer, such as the next
 * row's "Delete". Nor does that control get the focus, or the next key would press it.
 */
export function guardDoubleClicks(): void {
  const isSecondPress = followPresses();
  // Undefined if the first click was in another page.
  let pressed: Element | null | undefined;
  let rowCount: number | undefined;
  const isOther = (control: Element | null) => control !== pressed || countRows(control) !== rowCount;
  window.addEventListener(
    'mousedown',
    event => {
      const control = controlAt(event);
      if (event.detail === 1) {
        pressed = isSecondPress(event) ? undefined : control;
        rowCount = countRows(control);
      }
      if (isOther(control)) drop(event);
    },
    true,
  );
  window.addEventListener(
    'click',
    event => {
      // Keys and scripts click with a `detail` of 0.
      if (event.detail === 0 || (event.detail === 1 && pressed !== undefined)) return;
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
 * Returns a function that recognizes the second press of a double click whose first one, in another window, has brought
 * this window under the pointer. Chromium counts the clicks of each window separately.
 */
function followPresses(): (press: MouseEvent) => boolean {
  const page = Math.random();
  return ({ screenX, screenY }) => {
    const last = JSON.parse(localStorage.getItem(LAST_PRESS) ?? '{}');
    localStorage.setItem(LAST_PRESS, JSON.stringify({ page, at: Date.now(), screenX, screenY }));
    return (
      last.page !== page &&
      Date.now() - last.at < DOUBLE_CLICK_MS &&
      Math.hypot(last.screenX - screenX, last.screenY - screenY) < DOUBLE_CLICK_PX
    );
  };
}

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}

/** When a row without an id is deleted, its elements go on to show the next row. But then there are fewer of them. */
const countRows = (control: Element | null): number | undefined =>
  control?.closest('li, tr')?.parentElement?.childElementCount;
