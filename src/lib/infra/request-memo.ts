import { getRequestContext } from './request-context.ts';

const memos = new WeakMap<object, Map<string, Promise<unknown>>>();

/** Memoizes `load` under `key` for the current request. Outside a request nothing is cached. */
export function memoized<T>(key: string, load: () => Promise<T>): Promise<T> {
  const context = getRequestContext();
  if (!context) return load();
  const memo = memos.getOrInsertComputed(context, () => new Map());
  const cached = memo.get(key);
  if (cached) return cached as Promise<T>;
  const loading = load();
  memo.set(key, loading);
  // Don't cache a rejection: the next caller retries.
  loading.catch(() => memo.delete(key));
  return loading;
}
