export type Listener<T> = (current: T, previous: T) => void;

/** An observable record. A write replaces the given fields; all others keep their identity. */
export interface Observable<T extends object> {
  getState(): T;
  /** Calls the listener synchronously after every change. Returns the unsubscribe function. */
  subscribe(listener: Listener<T>): () => void;
  set(patch: Partial<T>): void;
}

export function createObservable<T extends object>(initial: T): Observable<T> {
  const listeners = new Set<Listener<T>>();
  const pending: [current: T, previous: T][] = [];
  let current = initial;
  return {
    getState: () => current,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    set(patch) {
      const previous = current;
      current = { ...previous, ...patch };
      // Queue writes made by a listener, so that every listener sees the changes in order.
      if (pending.push([current, previous]) > 1) return;
      try {
        for (const change of pending) for (const listener of listeners) listener(...change);
      } finally {
        pending.length = 0;
      }
    },
  };
}
