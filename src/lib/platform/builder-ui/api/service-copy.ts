// The page's copy of something that the service holds: its last reply, with the changes since then on top. So a reply
// that is older than a change can't hide it, and a refused change is undone alone, even if others overlap it.
import { useState, useSyncExternalStore } from 'react';
import { createObservable } from '#base/observable.ts';
import type { AppRecord } from '#rarezaz/shared/app-console.ts';
import type { WriteResult } from './app-api.ts';

/**
 * Gets null before the first reply. Must be pure, and change nothing in a value that already includes the change.
 */
export type Update<Value> = (value: Value | null) => Value | null;

interface Change<Value> {
  readonly update: Update<Value>;
  /** Infinity until the service has accepted it. */
  confirmedAt: number;
}

export class ServiceCopy<Value> {
  readonly #store;
  #reply: Value | null;
  #changes: readonly Change<Value>[] = [];
  /** Counts requests and confirmations, to tell which came first. */
  #clock = 0;

  constructor(reply: Value | null = null) {
    this.#reply = reply;
    this.#store = createObservable({ value: reply });
  }

  /** Null until the first reply. */
  readonly getValue = (): Value | null => this.#store.getState().value;
  readonly subscribe = (listener: () => void): (() => void) => this.#store.subscribe(listener);

  /** To be called before the request is sent. The returned function takes its reply. */
  startLoad(): (reply: Value) => void {
    const startedAt = ++this.#clock;
    return reply => {
      this.#reply = reply;
      this.#replay(({ confirmedAt }) => confirmedAt > startedAt);
    };
  }

  /** Shows a change at once. Its `write`, if the service has yet to accept it, decides whether it stays. */
  async change(update: Update<Value>, write?: Promise<WriteResult>): Promise<WriteResult> {
    const change = { update, confirmedAt: write ? Number.POSITIVE_INFINITY : ++this.#clock };
    this.#changes = [...this.#changes, change];
    this.#store.set({ value: update(this.getValue()) });
    const result = (await write) ?? true;
    if (result !== true) this.#replay(other => other !== change);
    else if (write) change.confirmedAt = ++this.#clock;
    return result;
  }

  #replay(isKept: (change: Change<Value>) => boolean): void {
    this.#changes = this.#changes.filter(isKept);
    this.#store.set({ value: this.#changes.reduce((value, { update }) => update(value), this.#reply) });
  }
}

export function useServiceCopy<Value>(initial?: Value): readonly [value: Value | null, copy: ServiceCopy<Value>] {
  const [copy] = useState(() => new ServiceCopy<Value>(initial));
  return [useSyncExternalStore(copy.subscribe, copy.getValue), copy];
}

/** The first list, and then the entries that only the second one has. */
export function mergeById<Entry extends { readonly id: string }>(
  first: readonly Entry[],
  second: readonly Entry[],
): readonly Entry[] {
  const ids = new Set(first.map(({ id }) => id));
  return [...first, ...second.filter(({ id }) => !ids.has(id))];
}

/** The props of a component that edits the app record. */
export interface AppEditorProps {
  readonly app: AppRecord;
  /** Merges fields into the Builder screen's copy of the record. See `ServiceCopy.change` for `write`. */
  readonly onPatch: (fields: Partial<AppRecord>, write?: Promise<WriteResult>) => Promise<WriteResult>;
}
