import { guardDoubleClicks } from './double-clicks.ts';
import { chooseOptionsWithTab, searchOptionsWithSpaces } from './option-keys.ts';
import { hideWindowSwitches } from './window-switches.ts';

/** Makes clicks, keys and the focus behave as in native programs, where the browser's own behaviour differs. */
export function guardInput(): void {
  guardDoubleClicks();
  ignoreHeldEnter();
  hideWindowSwitches();
  searchOptionsWithSpaces();
  chooseOptionsWithTab();
}

/** A held Enter presses a button once, and not the next one that gets the focus. In a text area it adds more lines. */
function ignoreHeldEnter(): void {
  window.addEventListener(
    'keydown',
    event => {
      if (!event.repeat || event.key !== 'Enter' || event.target instanceof HTMLTextAreaElement) return;
      event.preventDefault();
      // Links without an `href` and rows handle the key themselves.
      event.stopPropagation();
    },
    true,
  );
}
