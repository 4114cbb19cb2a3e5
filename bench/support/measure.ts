/** One measured figure. What matters is its ratio to the limit; both are taken in the same run, on the same machine. */
export interface Figure {
  readonly name: string;
  readonly measured: number;
  readonly limit: number;
  readonly unit: 'ms' | 'times' | 'MB' | 'MB/s' | 'fps';
  /** For rates, where more is better, the limit is a floor. */
  readonly atLeast?: boolean;
}

/** What each `*.bench.ts` exports as its default. */
export type Bench = () => Promise<Figure[]> | Figure[];

interface Rounds {
  readonly rounds?: number;
  readonly warmUp?: number;
  /** Runs before each measurement and isn't timed. */
  readonly reset?: () => unknown;
}

/** The median duration of `run` in milliseconds, after a warm-up. The median is robust against machine load. */
export const medianMs = (run: () => unknown, rounds?: Rounds): Promise<number> =>
  medianOf(() => durationMs(run, rounds), rounds);

/** How many times longer `run` takes than `base`. They are interleaved, so a load spike slows both. */
export const medianRatio = (run: () => unknown, base: () => unknown, rounds?: Rounds): Promise<number> =>
  medianOf(async () => (await durationMs(run, rounds)) / (await durationMs(base, rounds)), rounds);

export async function medianOf(
  measure: () => Promise<number>,
  { rounds = 30, warmUp = 5 }: Rounds = {},
): Promise<number> {
  const results: number[] = [];
  for (let round = -warmUp; round < rounds; round++) {
    const result = await measure();
    if (round >= 0) results.push(result);
  }
  return median(results);
}

export const median = (figures: readonly number[]): number =>
  figures.toSorted((a, b) => a - b)[figures.length >> 1] as number;

async function durationMs(run: () => unknown, { reset }: Rounds = {}): Promise<number> {
  await reset?.();
  const start = performance.now();
  const result = run();
  if (result instanceof Promise) await result;
  return performance.now() - start;
}
