// Renders a long list lazily. Unlike a virtual list it never unmounts an item, so focus and typed text survive
// scrolling.
import { type CSSProperties, type ReactNode, useLayoutEffect, useReducer, useRef } from 'react';
import { flushSync } from 'react-dom';
import { type BatchPlan, type Keyed, planBatches, type Spacer } from './batch-plan.ts';
import { observeNear } from './observe-near.ts';

/** ARIA attributes that tell an item's position while the DOM holds only part of the list. */
export interface SetPosition {
  readonly 'aria-setsize': number;
  readonly 'aria-posinset': number;
}

interface BatchedItemsProps<Item extends Keyed> {
  readonly items: readonly Item[];
  /** The tag of the spacers: whatever the parent element allows as a child. */
  readonly spacer: 'li' | 'tr' | 'div';
  /** In a grid: the number of items that fill whole rows at every width. */
  readonly rowSize?: number | undefined;
  readonly horizontal?: boolean | undefined;
  /** An item that is rendered wherever it lies, such as the one with the roving tabindex. */
  readonly pinnedKey?: Item['key'] | undefined;
  /** Renders one item as a single element, keyed by `item.key`. */
  readonly children: (item: Item, index: number, position: SetPosition | undefined) => ReactNode;
}

/**
 * Renders the first and the last batch of items, and spacers for the others until they are scrolled near. Must be the
 * only content of its parent element, which it measures.
 */
export function BatchedItems<Item extends Keyed>(props: BatchedItemsProps<Item>): ReactNode {
  const { items, spacer: Tag, rowSize = 1, horizontal = false, pinnedKey, children: renderItem } = props;
  const shownKeys = useRef<ReadonlySet<Item['key']>>(new Set());
  const [, rerender] = useReducer(count => count + 1, 0);
  const plan = planBatches(items, key => key === pinnedKey || shownKeys.current.has(key), rowSize);
  const spacers = useRef(new Map<HTMLElement, Spacer>());

  // No dependency array: every render makes a new plan, whose spacers must be measured and checked for visibility.
  useLayoutEffect(() => {
    shownKeys.current = plan.keys;
    const reveal = (element: Element) => {
      const batch = spacers.current.get(element as HTMLElement)?.batch;
      if (!batch) return;
      shownKeys.current = new Set([...shownKeys.current, ...items.slice(...batch).map(({ key }) => key)]);
      rerender();
    };
    return watchSpacers(spacers.current, plan, horizontal, reveal);
  });

  const isPartial = plan.segments.some(segment => typeof segment !== 'number');
  return plan.segments.map(segment => {
    if (typeof segment === 'number') {
      const position = isPartial ? { 'aria-setsize': items.length, 'aria-posinset': segment + 1 } : undefined;
      return renderItem(items[segment] as Item, segment, position);
    }
    const register = (element: HTMLElement | null) => {
      if (!element) return;
      spacers.current.set(element, segment);
      return () => void spacers.current.delete(element);
    };
    // The NUL keeps the key apart from those of items.
    return <Tag key={`\0${segment.start}`} ref={register} aria-hidden="true" data-batch-spacer="" style={SPACER} />;
  });
}

/** `overflowAnchor`: scroll anchoring must hold on to an item, not to a spacer that is about to be removed. */
const SPACER: CSSProperties = { gridColumn: '1 / -1', flexShrink: 0, overflowAnchor: 'none' };

/** Keeps the spacers sized, and reveals those that scrolling or the keyboard comes near. Returns the clean-up. */
function watchSpacers(
  spacers: ReadonlyMap<HTMLElement, Spacer>,
  { batchSize }: BatchPlan<unknown>,
  horizontal: boolean,
  reveal: (spacer: Element) => void,
): (() => void) | undefined {
  const list = spacers.keys().next().value?.parentElement;
  if (!list) return undefined;

  sizeSpacers(list, spacers, horizontal);
  // In the next frame: resizing the observed list inside the callback would raise a ResizeObserver loop error.
  let frame = 0;
  const resizes = new ResizeObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => sizeSpacers(list, spacers, horizontal));
  });
  resizes.observe(list);

  const watching = new AbortController();
  observeNear(spacers.keys(), reveal, watching.signal);

  // The observer is asynchronous, and the next focusable element may lie beyond its margin.
  const revealAhead = ({ key, shiftKey, target }: KeyboardEvent) => {
    if (!/^(Tab|Arrow(Up|Down))$/.test(key)) return;
    const elements = [...list.children];
    if (key === 'Tab' ? shiftKey : key === 'ArrowUp') elements.reverse();
    const focused = elements.findIndex(element => element.contains(target as Node));
    const next = elements.slice(focused + 1, focused + 1 + batchSize).find(each => spacers.has(each as HTMLElement));
    // Synchronously, because the key is about to move the focus there.
    if (next) flushSync(() => reveal(next));
  };
  list.addEventListener('keydown', revealAhead, { signal: watching.signal });

  return () => {
    cancelAnimationFrame(frame);
    resizes.disconnect();
    watching.abort();
  };
}

/** Gives each spacer the size of its items, estimated from the average of those before the first spacer. */
function sizeSpacers(list: HTMLElement, spacers: ReadonlyMap<HTMLElement, Spacer>, horizontal: boolean): void {
  const first = list.querySelector<HTMLElement>(':scope > [data-batch-spacer]');
  const itemsBefore = first && spacers.get(first)?.start;
  if (!first || !itemsBefore) return;
  const style = getComputedStyle(list);
  const [from, to] = [list.getBoundingClientRect(), first.getBoundingClientRect()];
  const distance = horizontal
    ? to.left - from.left + list.scrollLeft - list.clientLeft - pixels(style.paddingLeft)
    : to.top - from.top + list.scrollTop - list.clientTop - pixels(style.paddingTop);
  const gap = pixels(horizontal ? style.columnGap : style.rowGap);
  for (const [element, { count }] of spacers) {
    const size = Math.max(0, (distance / itemsBefore) * count - gap);
    element.style[horizontal ? 'width' : 'height'] = `${Math.round(size)}px`;
  }
}

/** A computed length. The keyword "normal" of gaps is 0. */
const pixels = (length: string): number => Number.parseFloat(length) || 0;
