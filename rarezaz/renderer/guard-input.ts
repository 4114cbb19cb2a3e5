import { guardDoubleClicks } from './double-clicks.ts';
import { searchOptionsWithSpaces } from './option-search.ts';
import { hideWindowSwitches } from './window-switches.ts';

/** Makes up for what the browser does with clicks, keys and the focus in pages, but not in a desktop's own programs. */
export function guardInput(): void {
  guardDoubleClicks();
  hideWindowSwitches();
  searchOptionsWithSpaces();
}
