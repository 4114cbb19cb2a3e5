import { randomBytes } from 'node:crypto';
import { sha256Hex } from '#infra/sha256.ts';
import type { DurableSignalStore } from './signal-store.ts';

const DEFAULT_INGEST_URL = 'https://nom.telemetrydeck.com/v2/';
const CLIENT_VERSION = 'KivoRarezazClient 1.0.0';
const REQUEST_TIMEOUT_MS = 60_000;

export type SignalParameters = Readonly<Record<string, string | number | boolean | object | null | undefined>>;
export type FlushOutcome = 'empty' | 'sent' | 'dropped' | 'retry';

export interface TelemetryClientOptions {
  readonly appId: string;
  /** Only its SHA-256 digest is sent. */
  readonly clientUser: string;
  readonly store: DurableSignalStore;
  readonly isTestMode: boolean;
  /** Replaces the service's own ingest URL. */
  readonly target?: string | undefined;
  /** Called for every signal. */
  readonly defaultParameters: () => SignalParameters;
}

/** Builds the analytics service's records and posts the queue to it. */
export class TelemetryClient {
  readonly #options: TelemetryClientOptions;
  readonly #sessionId = randomBytes(6).toString('hex');
  #flushing: Promise<FlushOutcome> | undefined;

  constructor(options: TelemetryClientOptions) {
    this.#options = options;
  }

  /** The signal is on disk when this returns. */
  signal(type: string, parameters: SignalParameters = {}): void {
    const { appId, clientUser, store, isTestMode, defaultParameters } = this.#options;
    const payload = Object.entries({ ...defaultParameters(), ...parameters })
      .filter(([, value]) => value !== undefined && value !== null)
      .map(([name, value]) => [name, typeof value === 'object' ? JSON.stringify(value) : String(value)]);
    store.push({
      clientUser: sha256Hex(clientUser),
      sessionID: this.#sessionId,
      appID: appId,
      type,
      telemetryClientVersion: CLIENT_VERSION,
      receivedAt: new Date().toISOString(),
      ...(isTestMode && { isTestMode }),
      ...(payload.length > 0 && { payload: Object.fromEntries(payload) }),
    });
  }

  /** Sends the whole queue in one request. Never rejects; concurrent callers share one flush. */
  flush(): Promise<FlushOutcome> {
    this.#flushing ??= this.#flush().finally(() => {
      this.#flushing = undefined;
    });
    return this.#flushing;
  }

  async #flush(): Promise<FlushOutcome> {
    const { store } = this.#options;
    if (store.pendingCount === 0) return 'empty';
    const body = JSON.stringify(store.values());
    store.clear();
    // Being offline is normal, so it isn't logged.
    const outcome = await this.#post(body).catch(() => 'retry' as const);
    if (outcome === 'retry') store.rollback();
    else store.commit();
    return outcome;
  }

  async #post(body: string): Promise<FlushOutcome> {
    const response = await fetch(this.#options.target ?? DEFAULT_INGEST_URL, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body,
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    await response.body?.cancel();
    const { ok, status } = response;
    if (ok) return 'sent';
    if (status < 400 || status >= 500 || status === 408 || status === 429) return 'retry';
    console.warn(`[telemetry] batch rejected (HTTP ${status}); dropped`);
    return 'dropped';
  }
}
