import { isEditableTarget } from '#platform/runtime/scheduler/key-combo.ts';

const MARGIN = '800px';
const FAST_SCROLL_PX_PER_FRAME = 400;

/** Reports elements within 800 px of the visible area, but not while they only fly past. Stops when `signal` aborts. */
export function observeNear(
  elements: Iterable<Element>,
  onNear: (element: Element) => void,
  signal: AbortSignal,
): void {
  // The End key's animated scroll fixes its target when it starts, so it stops short if the page grows on the way.
  // Speed alone doesn't identify it: a busy machine renders frames in which it hasn't moved.
  let scrollingToEnd = false;
  const trackEndKey = (event: Event) => {
    scrollingToEnd = event instanceof KeyboardEvent && event.key === 'End' && !isEditableTarget(event.target);
  };
  document.addEventListener('keydown', trackEndKey, { signal });
  for (const type of ['scrollend', 'wheel', 'pointerdown'] as const) {
    document.addEventListener(type, trackEndKey, { signal, capture: true, passive: true });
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
