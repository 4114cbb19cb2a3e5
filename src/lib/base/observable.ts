export type Listener<T> = (current: T, previous: T) => void;

/** One record that readers watch. A change replaces the fields it names; all others stay the same objects. */
export interface Observable<T extends object> {
  getState(): T;
  /** Hears of every change, right after it. Answers the function that ends the subscription. */
  subscribe(listener: Listener<T>): () => void;
  set(patch: Partial<T>): void;
}

export function createObservable<T extends object>(initial: T): Observable<T> {
  const listeners = new Set<Listener<T>>();
  const unheard: [current: T, previous: T][] = [];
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
      // When a listener itself writes, its change waits here, so that every listener hears the changes in their order.
      if (unheard.push([current, previous]) > 1) return;
      try {
        for (const change of unheard) for (const listener of listeners) listener(...change);
      } finally {
        unheard.length = 0;
      }
    },
  };
}
