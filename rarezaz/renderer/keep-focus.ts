import { canTakeFocus, enterScreen, focusableIn, isTabStop, opensOnFocus } from '#platform/ui-kit/focus.ts';

/**
 * The browser drops the focus when its control is disabled or removed. Moves it to what replaces the control, or else
 * to the nearest one.
 */
export function keepFocus(): void {
  let lastLoss: Event;
  document.addEventListener('focusout', event => {
    const lost = event.target as HTMLElement;
    // Also undefined when the whole window loses the focus.
    if (event.relatedTarget || document.activeElement === lost) return;
    lastLoss = event;
    // The browser reports a removal in advance, so the control still has its place.
    const ancestors = event.composedPath() as Node[];
    const controls = focusableIn(document);
    const screen = document.querySelector('main');
    const overlay = lost.closest('dialog, [role=dialog], [role=menu]');
    const moveOn = () => {
      if (event !== lastLoss || document.activeElement !== document.body || canTakeFocus(lost)) return;
      const newScreen = document.querySelector('main');
      // Once an overlay has closed, its neighbours in the document may be anywhere on the screen.
      const hasLeftOverlay = overlay?.checkVisibility() === false;
      if (newScreen && (newScreen !== screen || hasLeftOverlay)) return enterScreen(newScreen);
      const successor = successorOf(lost, ancestors, controls);
      if (!successor) return onNextChange(moveOn);
      successor.focus();
      ignoreHeldKey();
    };
    // By then, whatever caused the change has also moved the focus if it wants to.
    requestAnimationFrame(moveOn);
  });
  // Leaving an app reloads the page.
  const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  if (load?.type === 'reload') enterFirstScreen();
}

function enterFirstScreen(): void {
  const main = document.querySelector('main');
  if (!main) onNextChange(enterFirstScreen);
  else if (document.activeElement === document.body) enterScreen(main);
}

/** @param controls The page's focusable elements before the change. */
function successorOf(
  lost: HTMLElement,
  ancestors: readonly Node[],
  controls: readonly HTMLElement[],
): HTMLElement | undefined {
  const maySucceed = (element: HTMLElement) => isTabStop(element) && !opensOnFocus(element);
  const index = controls.indexOf(lost);
  const previous = controls.slice(0, index).findLast(maySucceed);
  const next = controls.slice(index + 1).find(maySucceed);

  const now = focusableIn(document);
  const between = now.slice(previous ? now.indexOf(previous) + 1 : 0, next && now.indexOf(next));
  const replacement = between.find(maySucceed);
  if (replacement) return replacement;

  // The next row takes the place of a deleted one, but a disabled "Add" belongs to the field before it.
  const neighbours = [previous, next].filter(each => each !== undefined);
  if (!lost.isConnected) neighbours.reverse();
  const closest = ancestors.find(ancestor => neighbours.some(each => ancestor.contains(each)));
  return neighbours.find(each => closest?.contains(each));
}

/** For a screen that is still loading. */
function onNextChange(callback: () => void): void {
  const observer = new MutationObserver(() => {
    observer.disconnect();
    callback();
  });
  observer.observe(document.body, { childList: true, subtree: true });
}

/** The key that pressed the old control must not press its successor too. */
function ignoreHeldKey(): void {
  const watch = new AbortController();
  const ignoreRepeat = (event: KeyboardEvent) => (event.repeat ? event.preventDefault() : watch.abort());
  window.addEventListener('keydown', ignoreRepeat, { capture: true, signal: watch.signal });
}
