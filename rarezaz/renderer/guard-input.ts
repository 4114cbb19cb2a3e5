import { guardDoubleClicks } from './double-clicks.ts';
import { chooseOptionsWithTab, searchOptionsWithSpaces } from './option-keys.ts';
import { hideWindowSwitches } from './window-switches.ts';

/** Makes clicks, keys and the focus behave as in native programs, where the browser's own behaviour differs. */
export function guardInput(): void {
  guardDoubleClicks();
  hideWindowSwitches();
  searchOptionsWithSpaces();
  chooseOptionsWithTab();
}
