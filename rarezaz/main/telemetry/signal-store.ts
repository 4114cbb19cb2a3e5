import { rmSync } from 'node:fs';
import { DAY_MS } from '#base/durations.ts';
import { fieldAt } from '#base/records.ts';
import { readJsonFile, writeJsonFile } from '../json-file.ts';

const MAX_QUEUED_SIGNALS = 1000;
const MAX_SIGNAL_AGE_MS = 30 * DAY_MS;

/** One record in the analytics service's ingest format. */
export interface Signal {
  readonly clientUser: string;
  readonly sessionID: string;
  readonly appID: string;
  readonly type: string;
  readonly telemetryClientVersion: string;
  readonly receivedAt: string;
  readonly isTestMode?: true;
  readonly payload?: Readonly<Record<string, string>>;
}

/**
 * The queue of unsent signals, oldest first. The file also holds the batch in flight, so that a crash during a request
 * sends it again instead of losing it.
 */
export class DurableSignalStore {
  readonly #path: string;
  #pending: Signal[];
  #inFlight: readonly Signal[] = [];

  constructor(path: string) {
    this.#path = path;
    const stored = fieldAt(readJsonFile(path), 'signals');
    this.#pending = Array.isArray(stored) ? stored.filter(isRecent) : [];
    this.#cap();
  }

  /** Excludes the batch in flight. */
  get pendingCount(): number {
    return this.#pending.length;
  }

  push(signal: Signal): void {
    this.#pending.push(signal);
    this.#cap();
    this.#persist();
  }

  /** The pending signals. */
  values(): Signal[] {
    return [...this.#pending];
  }

  /** Moves the pending signals into the batch in flight, until `commit` or `rollback`. */
  clear(): void {
    this.#inFlight = [...this.#inFlight, ...this.#pending];
    this.#pending = [];
  }

  commit(): void {
    this.#inFlight = [];
    this.#persist();
  }

  /** Returns the batch in flight to the head of the queue. The file already has that order. */
  rollback(): void {
    this.#pending = [...this.#inFlight, ...this.#pending];
    this.#inFlight = [];
  }

  /** Forgets all signals, those in flight too, and deletes the file. */
  discard(): void {
    this.#pending = [];
    this.commit();
  }

  #cap(): void {
    const excess = this.#inFlight.length + this.#pending.length - MAX_QUEUED_SIGNALS;
    if (excess > 0) this.#pending.splice(0, excess);
  }

  #persist(): void {
    const signals = [...this.#inFlight, ...this.#pending];
    try {
      if (signals.length > 0) writeJsonFile(this.#path, { signals });
      else for (const path of [this.#path, `${this.#path}.tmp`]) rmSync(path, { force: true });
    } catch (error) {
      console.warn('[telemetry] could not persist the queue:', (error as Error).message);
    }
  }
}

function isRecent(record: unknown): record is Signal {
  const receivedAt = fieldAt(record, 'receivedAt');
  return typeof receivedAt === 'string' && Date.now() - Date.parse(receivedAt) <= MAX_SIGNAL_AGE_MS;
}
