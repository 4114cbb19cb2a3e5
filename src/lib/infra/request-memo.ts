import { getRequestContext } from './request-context.ts';

const memos = new WeakMap<object, Map<string, Promise<unknown>>>();

/** Shares one load under `key` among all callers of the current request. Outside a request nothing is remembered. */
export function memoized<T>(key: string, load: () => Promise<T>): Promise<T> {
  const context = getRequestContext();
  if (!context) return load();
  const memo = memos.getOrInsertComputed(context, () => new Map());
  const known = memo.get(key);
  if (known) return known as Promise<T>;
  const loading = load();
  memo.set(key, loading);
  // A failed load is not remembered: the next caller tries again.
  loading.catch(() => memo.delete(key));
  return loading;
}
