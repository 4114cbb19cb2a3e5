interface Line {
  running: number;
  readonly waiting: (() => void)[];
}
const lines = new Map<string, Line>();

/** Runs the tasks of one key one after another, in the order in which they were given. */
export const oneAtATime = <T>(key: string, task: () => Promise<T>): Promise<T> => fewAtATime(key, 1, task);

/** Runs at most so many tasks of one key at once. They begin in the order in which they were given. */
export async function fewAtATime<T>(key: string, most: number, task: () => Promise<T>): Promise<T> {
  const line = lines.getOrInsertComputed(key, () => ({ running: 0, waiting: [] }));
  if (line.running < most) line.running++;
  else await new Promise<void>(begin => line.waiting.push(begin));
  try {
    return await task();
  } finally {
    // The next one takes over the place.
    const begin = line.waiting.shift();
    if (begin) begin();
    else if (--line.running === 0) lines.delete(key);
  }
}
