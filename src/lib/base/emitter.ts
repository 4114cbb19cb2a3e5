/** Listeners by event name. `on` returns the function that ends the subscription. */
export interface Events<Map> {
  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): () => void;
}
export type Listener<Args> = Args extends readonly unknown[] ? (...args: Args) => void : never;

/** Keeps the listeners of one object and calls them in the order in which they came. */
export class Emitter<Map extends Record<keyof Map, readonly unknown[]>> implements Events<Map> {
  readonly #listeners = new globalThis.Map<keyof Map, Set<{ readonly call: (...args: never) => void }>>();

  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): () => void {
    const own = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, own);
    // An object of its own for each subscription: the same function may listen twice.
    const subscription = { call: listener };
    own.add(subscription);
    return () => void own.delete(subscription);
  }

  emit<Name extends keyof Map>(event: Name, ...args: Map[Name]): void {
    for (const { call } of [...(this.#listeners.get(event) ?? [])]) (call as (...args: Map[Name]) => void)(...args);
  }
}
