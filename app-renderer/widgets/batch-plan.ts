export interface Keyed {
  /** Unique within the list. */
  readonly key: string | number;
}

/** A run of items that aren't rendered. */
export interface Spacer {
  readonly start: number;
  count: number;
  /** The index range of the batch that it lies in, which is revealed as a whole. */
  readonly batch: readonly [start: number, end: number];
}

export interface BatchPlan<Key> {
  /** In list order: the index of an item to render, or a spacer. */
  readonly segments: readonly (number | Spacer)[];
  /** The keys that the next plan must keep rendering. */
  readonly keys: ReadonlySet<Key>;
  readonly batchSize: number;
}

const BATCH_SIZE = 60;

/**
 * Decides which items to render: the first and the last batch, and every row with an item that `isShown`. A sort or a
 * cleared filter scatters those over the list, so they don't pull in their batches, and their row-mates aren't kept.
 */
export function planBatches<Item extends Keyed>(
  items: readonly Item[],
  isShown: (key: Item['key']) => boolean,
  rowSize: number,
): BatchPlan<Item['key']> {
  const batchSize = Math.ceil(BATCH_SIZE / rowSize) * rowSize;
  const segments: (number | Spacer)[] = [];
  const keys = new Set<Item['key']>();
  for (let start = 0; start < items.length; start += rowSize) {
    const row = items.slice(start, start + rowSize);
    const atEdge = start < batchSize || start + rowSize > items.length - BATCH_SIZE;
    const kept = atEdge ? row : row.filter(({ key }) => isShown(key));
    const last = segments.at(-1);
    if (kept.length > 0) {
      for (const { key } of kept) keys.add(key);
      for (const offset of row.keys()) segments.push(start + offset);
    } else if (typeof last === 'object' && start % batchSize !== 0) {
      last.count += rowSize;
    } else {
      const batchStart = start - (start % batchSize);
      segments.push({ start, count: rowSize, batch: [batchStart, batchStart + batchSize] });
    }
  }
  return { segments, keys, batchSize };
}
