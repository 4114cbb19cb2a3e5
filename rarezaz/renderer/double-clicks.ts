import { onHostEvent } from '../shared/invoke-host.ts';

/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

/** Most double clicks are faster, and who looks at what has changed takes longer. */
const DOUBLE_CLICK_MS = 350;
const DOUBLE_CLICK_PX = 5;

/**
 * Drops a press that follows another one within 350 ms, at the same place, if the control there isn't the one that took
 * the last click, such as the next row's "Delete". Nor does that control get the focus, or the next key would press it.
 */
export function guardDoubleClicks(): void {
  // What took the last click.
  let clicked: Element | null | undefined;
  let isFast = false;
  let drops = false;
  window.addEventListener(
    'blur',
    ({ target, relatedTarget }) => {
      // Another window is in front, or `useRowFocus` has found that the button now belongs to the next row. A button also
      // loses the focus when it is disabled.
      if (!relatedTarget && !(target as HTMLButtonElement).disabled) clicked = undefined;
    },
    true,
  );
  window.addEventListener(
    'mousedown',
    event => {
      isFast = followsPress(event);
      recordPress(event);
      drops = isFast && controlAt(event) !== clicked;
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
      if (drops || (isFast && control?.matches(ONCE))) drop(event);
      else clicked = control;
    },
    true,
  );
  // A date field opens its calendar after these events.
  const watchCalendar = () => setTimeout(() => document.activeElement?.matches('input:open') && recordNextMove());
  for (const type of ['click', 'keydown']) window.addEventListener(type, watchCalendar, true);
}

/** Keeps a double click in one of the desktop's own dialogs from pressing what the dialog has covered. */
export function guardBelowDialogs(): void {
  let hasDialog = false;
  onHostEvent('host:dialog', ({ isOpen }) => {
    hasDialog = isOpen;
  });
  document.documentElement.addEventListener('mouseleave', () => hasDialog && recordNextMove());
}

/**
 * The page gets no mouse events from what covers it. When a press has closed that, the pointer appears in the page, and
 * the press counts as one at this place.
 */
function recordNextMove(): void {
  window.addEventListener('mousemove', recordPress, { capture: true, once: true });
}

function drop(event: MouseEvent): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Shared by all windows, because the first click of a double click may bring another one to the front. */
const LAST_PRESS = 'kivo:last-press';

function recordPress(event: MouseEvent): void {
  localStorage.setItem(LAST_PRESS, JSON.stringify({ at: timeOf(event), x: event.screenX, y: event.screenY }));
}

function followsPress(event: MouseEvent): boolean {
  const { at, x, y } = JSON.parse(localStorage.getItem(LAST_PRESS) ?? '{}');
  return (
    Math.abs(timeOf(event) - at) < DOUBLE_CLICK_MS && Math.hypot(event.screenX - x, event.screenY - y) < DOUBLE_CLICK_PX
  );
}

const timeOf = ({ timeStamp }: Event): number => performance.timeOrigin + timeStamp;

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}
