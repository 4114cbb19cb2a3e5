import { isEditableTarget } from '#platform/runtime/scheduler/key-combo.ts';

const MARGIN = '800px';
const FAST_SCROLL_PX_PER_FRAME = 400;

/** What the End key is scrolling. Callers start over in each render, so this outlives their observers. */
let scrollingToEnd: Element | undefined;

/**
 * The End key's animated scroll fixes its target when it starts, so it stops short if the page grows on the way. Nothing
 * is reported meanwhile, but what was reported just before may still be rendering. Speed alone doesn't identify such a
 * scroll: a busy machine renders frames in which it hasn't moved.
 */
function followEndKey(event: Event): void {
  if (event.type === 'scrollend' && scrollingToEnd) {
    const scrolled = event.target === document ? document.scrollingElement : event.target;
    if (scrolled !== scrollingToEnd) return;
    if (!isAtEnd(scrollingToEnd)) {
      scrollingToEnd.scrollTo({ top: scrollingToEnd.scrollHeight, behavior: 'instant' });
      return;
    }
  }
  const isEndKey = event instanceof KeyboardEvent && event.key === 'End' && !event.defaultPrevented;
  scrollingToEnd = isEndKey && !isEditableTarget(event.target) ? scrollerFrom(event.target as Element) : undefined;
}

const isAtEnd = ({ scrollTop, clientHeight, scrollHeight }: Element) => scrollTop + clientHeight >= scrollHeight - 1;

/** The closest element that can still scroll down. */
function scrollerFrom(element: Element | null): Element | undefined {
  if (!element) return undefined;
  const canScroll = element === document.scrollingElement || /auto|scroll/.test(getComputedStyle(element).overflowY);
  return canScroll && !isAtEnd(element) ? element : scrollerFrom(element.parentElement);
}

/** Reports elements within 800 px of the visible area, but not while they only fly past. Stops when `signal` aborts. */
export function observeNear(
  elements: Iterable<Element>,
  onNear: (element: Element) => void,
  signal: AbortSignal,
): void {
  // Added once, since the function is always the same.
  document.addEventListener('keydown', followEndKey);
  for (const type of ['scrollend', 'wheel', 'pointerdown'] as const) {
    document.addEventListener(type, followEndKey, { capture: true, passive: true });
  }

  const confirm = ({ target, boundingClientRect: before }: IntersectionObserverEntry) => {
    const { x, y } = target.getBoundingClientRect();
    if (!scrollingToEnd && Math.hypot(x - before.x, y - before.y) < FAST_SCROLL_PX_PER_FRAME) {
      // Even if aborted meanwhile: a caller that starts over in every frame would otherwise never get a report.
      onNear(target);
    } else if (!signal.aborted) {
      // Observing again reports the element's state afresh.
      observer.unobserve(target);
      observer.observe(target);
    }
  };
  const observer = new IntersectionObserver(
    entries => {
      for (const entry of entries) if (entry.isIntersecting) requestAnimationFrame(() => confirm(entry));
    },
    { rootMargin: MARGIN, scrollMargin: MARGIN },
  );
  for (const element of elements) observer.observe(element);
  signal.addEventListener('abort', () => observer.disconnect());
}
