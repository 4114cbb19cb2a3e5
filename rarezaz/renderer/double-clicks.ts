/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

const DIALOG = 'dialog, [role=dialog]';

/**
 * Drops the second click of a double click if the first one has put another control under the pointer, such as the next
 * row's "Delete". Nor does that control get the focus, or the next key would press it. Further fast clicks are deliberate,
 * except in a dialog, which they may have opened.
 */
export function guardDoubleClicks(): void {
  const isFast = followPresses();
  // What the last click was on, unless that control or the window has lost the focus since.
  let clicked: Element | null | undefined;
  let drops = false;
  // Whether one of these fast clicks was dropped.
  let hasDropped = false;
  window.addEventListener(
    'blur',
    ({ target }) => {
      // `useRowFocus` takes the focus from a button that now belongs to the next row.
      if (target === window || target === clicked) clicked = undefined;
    },
    true,
  );
  window.addEventListener(
    'mousedown',
    event => {
      const fast = isFast(event);
      const isDeliberate = hasDropped && !(event.target as Element).closest(DIALOG);
      drops = fast && !isDeliberate && controlAt(event) !== clicked;
      hasDropped = fast && (hasDropped || drops);
      if (drops) drop(event);
    },
    true,
  );
  window.addEventListener(
    'click',
    event => {
      // Keys and scripts click with a `detail` of 0.
      if (event.detail === 0) return;
      const control = controlAt(event);
      if (drops || (event.detail > 1 && control?.matches(ONCE))) drop(event);
      else clicked = control;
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
 * Returns a function that tells whether a press follows another one fast and at the same place. Chromium's `detail` counts
 * the presses in each window separately, and only to three.
 */
function followPresses(): (press: MouseEvent) => boolean {
  const page = Math.random();
  return ({ detail, screenX, screenY, timeStamp }) => {
    const at = performance.timeOrigin + timeStamp;
    const last = JSON.parse(localStorage.getItem(LAST_PRESS) ?? '{}');
    localStorage.setItem(LAST_PRESS, JSON.stringify({ page, detail, at, screenX, screenY }));
    const isNear =
      Math.abs(at - last.at) < DOUBLE_CLICK_MS &&
      Math.hypot(last.screenX - screenX, last.screenY - screenY) < DOUBLE_CLICK_PX;
    return detail > 1 || (isNear && (last.page !== page || last.detail === 3));
  };
}

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}
