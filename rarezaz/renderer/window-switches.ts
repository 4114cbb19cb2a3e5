/**
 * When the window loses the focus and gets it back, the focused field gets `focusout` and `focusin`. Components would take
 * that for the user leaving and entering the field, which opens the list of a Combobox, so these events are stopped.
 */
export function hideWindowSwitches(): void {
  let kept: EventTarget | null = null;
  window.addEventListener(
    'focusout',
    event => {
      kept = event.target === document.activeElement ? event.target : null;
      if (kept) event.stopImmediatePropagation();
    },
    true,
  );
  window.addEventListener(
    'focusin',
    event => {
      if (event.target === kept) event.stopImmediatePropagation();
      kept = null;
    },
    true,
  );
}
