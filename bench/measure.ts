/** One measured figure. What matters is its ratio to the limit; both are taken in the same run, on the same machine. */
export interface Figure {
  readonly name: string;
  readonly measured: number;
  readonly limit: number;
  readonly unit: 'ms' | 'times' | 'MB' | 'MB/s';
  /** For rates, where more is better, the limit is a floor. */
  readonly atLeast?: boolean;
}

/** What each `*.bench.ts` exports as its default. */
export type Bench = () => Promise<Figure[]> | Figure[];

/** The median duration of `run` in milliseconds, after a warm-up. Medians shrug off a busy machine. */
export async function medianMs(run: () => unknown, { rounds = 30, warmUp = 5 } = {}): Promise<number> {
  const times: number[] = [];
  for (let round = -warmUp; round < rounds; round++) {
    const start = performance.now();
    const result = run();
    if (result instanceof Promise) await result;
    if (round >= 0) times.push(performance.now() - start);
  }
  times.sort((a, b) => a - b);
  return times[times.length >> 1] as number;
}
