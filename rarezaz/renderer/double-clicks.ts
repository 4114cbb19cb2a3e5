/** Whatever takes clicks and the focus, such as a table's row. */
const CONTROL = 'a, button, input, select, textarea, summary, [tabindex]';

/** What a double click opens or starts only once. Anything else, such as an app's "+1", takes both clicks. */
const ONCE = 'a:not([role=button]), [aria-expanded], [data-once], [data-once] *';

/**
 * Drops the second click of a double click if the first one has put another control under the pointer, such as the next
 * row's "Delete". Stops only the `click` event, so that text can still be selected.
 */
export function guardDoubleClicks(): void {
  // Unset while the page has seen no click: a reload may have come between the two.
  let pressed: Element | null | undefined;
  let rowCount: number | undefined;
  window.addEventListener(
    'mousedown',
    event => {
      if (event.detail !== 1) return;
      pressed = controlAt(event);
      rowCount = countRows(pressed);
    },
    true,
  );
  window.addEventListener(
    'click',
    event => {
      if (event.detail < 2) return;
      const control = controlAt(event);
      if (control === pressed && countRows(control) === rowCount && !control?.matches(ONCE)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}

function controlAt({ target }: Event): Element | null {
  const element = target as Element;
  return element.closest('label')?.control ?? element.closest(CONTROL);
}

/** When a row without an id is deleted, its elements go on to show the next row. But then there are fewer of them. */
const countRows = (control: Element | null): number | undefined =>
  control?.closest('li, tr')?.parentElement?.childElementCount;
