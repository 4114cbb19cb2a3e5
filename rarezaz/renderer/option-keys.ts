import { foldCase } from '#base/fold-case.ts';
import { focusableIn, isTabStop } from '#platform/ui-kit/focus.ts';

/** The timeout of Chromium's own search between two letters. */
const PAUSE_MS = 1000;

/**
 * Finds an option with a space in its name by typing it into the open list of a select. Chromium takes the space for the
 * choice of the option found so far: "New York" would choose "New Delhi".
 */
export function searchOptionsWithSpaces(): void {
  let searched: HTMLSelectElement | null = null;
  let typed = '';
  let typedAt = 0;
  window.addEventListener('keydown', event => {
    const { target, key, timeStamp } = event;
    if (!(target instanceof HTMLOptionElement) || key.length > 1 || event.ctrlKey || event.altKey || event.metaKey)
      return;
    const list = target.closest('select');
    typed = list === searched && timeStamp - typedAt < PAUSE_MS ? typed + key : key;
    searched = list;
    typedAt = timeStamp;
    // Chromium does the rest.
    if (!/\S /.test(typed)) return;
    event.preventDefault();
    const options = [...(list?.options ?? [])];
    options.find(({ label, hidden }) => !hidden && foldCase(label).startsWith(foldCase(typed)))?.focus();
  });
}

/** Lets Tab choose an option of the open list and go on to the next field. Chromium only closes the list. */
export function chooseOptionsWithTab(): void {
  window.addEventListener('keydown', ({ target, key, ctrlKey, shiftKey }) => {
    const list = target instanceof HTMLOptionElement && key === 'Tab' && !ctrlKey && target.closest('select');
    if (!list) return;
    if (!target.selected) {
      target.selected = true;
      list.dispatchEvent(new Event('change', { bubbles: true }));
    }
    const stops = focusableIn(document).filter(isTabStop);
    const next = stops.at((stops.indexOf(list) + (shiftKey ? -1 : 1)) % stops.length);
    // Chromium closes the list in this task, and gives the focus back to the select.
    list.addEventListener('focus', () => next?.focus(), { once: true, signal: AbortSignal.timeout(0) });
  });
}
