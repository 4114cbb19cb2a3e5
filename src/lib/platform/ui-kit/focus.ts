const FIELDS = 'input, select, textarea';
const FOCUSABLE = `${FIELDS}, a[href], button, summary, iframe, audio[controls], video[controls], [tabindex]`;

/** Everything in the element that may take the focus, also if it is disabled or hidden now. */
export const focusableIn = (element: ParentNode): HTMLElement[] => [
  ...element.querySelectorAll<HTMLElement>(FOCUSABLE),
];

export const isTabStop = (element: HTMLElement): boolean =>
  element.tabIndex >= 0 &&
  !element.matches(':disabled, [inert], [inert] *') &&
  element.checkVisibility({ visibilityProperty: true });

export const isField = (element: HTMLElement): boolean => element.matches(FIELDS);

/** A closed Combobox opens on focus, and its list covers what is below. */
export const opensOnFocus = (element: HTMLElement): boolean => isField(element) && element.ariaExpanded === 'false';

/** Puts the focus at the start of a new page, so that it is read from there and Tab goes on from there. */
export function enterPage(main: HTMLElement): void {
  main.tabIndex = -1;
  // No key acts on it. With `focusVisible: false`, it would still get a ring when a dialog gives the focus back.
  main.style.outline = 'none';
  main.focus({ preventScroll: true });
}
