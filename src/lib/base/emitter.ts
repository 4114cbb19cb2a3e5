/** Listeners by event name. `on` returns the unsubscribe function. */
export interface Events<Map> {
  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): () => void;
}
export type Listener<Args> = Args extends readonly unknown[] ? (...args: Args) => void : never;

/** A typed event emitter. Listeners run synchronously, in subscription order. */
export class Emitter<Map extends Record<keyof Map, readonly unknown[]>> implements Events<Map> {
  readonly #listeners = new globalThis.Map<keyof Map, Set<{ readonly call: (...args: never) => void }>>();

  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): () => void {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners);
    // Wrapped, so that the same function can subscribe twice.
    const subscription = { call: listener };
    listeners.add(subscription);
    return () => void listeners.delete(subscription);
  }

  emit<Name extends keyof Map>(event: Name, ...args: Map[Name]): void {
    for (const { call } of [...(this.#listeners.get(event) ?? [])]) (call as (...args: Map[Name]) => void)(...args);
  }
}
