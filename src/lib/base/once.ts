/** Wraps `create` so that it runs on the first call only; later calls return the same value. */
export function once<T extends object>(create: () => T): () => T {
  let value: T | undefined;
  return () => {
    value ??= create();
    return value;
  };
}
