/**
 * When the window loses the focus and gets it back, the browser reports that the focused field does. To components that
 * would mean that the user left the field and entered it anew, so they don't learn of it.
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
