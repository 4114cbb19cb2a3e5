const last = new Map<string, Promise<unknown>>();

/** Runs the tasks of one key one after another, in the order in which they were given. */
export function oneAtATime<T>(key: string, task: () => Promise<T>): Promise<T> {
  const result = (last.get(key) ?? Promise.resolve()).then(task);
  const settled = result.then(
    () => {},
    () => {},
  );
  last.set(key, settled);
  settled.then(() => {
    if (last.get(key) === settled) last.delete(key);
  });
  return result;
}
