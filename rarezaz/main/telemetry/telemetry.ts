import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { BUILD } from '#base/build-settings.ts';
import { MINUTE_MS } from '#base/durations.ts';
import { isPlainRecord } from '#base/records.ts';
import { HOST_VERSION } from '#platform/dsl/compatibility/host-version.ts';
import type { InstallResult } from '#rarezaz/shared/installed-app.ts';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import { readJsonFile, writeJsonFile } from '../json-file.ts';
import { defaultParameters, type SignalSource } from './default-parameters.ts';
import { DurableSignalStore } from './signal-store.ts';
import { type SignalParameters, TelemetryClient } from './telemetry-client.ts';

const STATE_FILE = 'telemetry.json';
const QUEUE_FILE = 'telemetry-queue.json';
const FLUSH_DELAY_MS = 10_000;
const RETRY_INTERVAL_MS = 5 * MINUTE_MS;
const MAX_MESSAGE_CHARS = 300;

interface TelemetryState {
  /** A random id for this data directory. */
  readonly installId: string;
  readonly enabled: boolean;
  readonly lastHostVersion?: string;
}

/** Anonymous usage analytics: counts how the host is used, never what apps contain. No method throws. */
export class Telemetry {
  /** False without an analytics app id and in smoke mode: nothing is queued or sent then. */
  readonly available: boolean;
  /** The host version of the previous start, if it was a different one. */
  readonly updatedFrom: string | null;
  readonly #statePath: string;
  readonly #store: DurableSignalStore | undefined;
  readonly #client: TelemetryClient | undefined;
  #state: TelemetryState;
  #flushTimer: NodeJS.Timeout | undefined;
  #retryTimer: NodeJS.Timeout | undefined;

  constructor(dataDir: string, source: SignalSource) {
    this.#statePath = join(dataDir, STATE_FILE);
    const previous = readState(this.#statePath) ?? { installId: randomUUID(), enabled: true };
    const { lastHostVersion = HOST_VERSION } = previous;
    this.updatedFrom = lastHostVersion === HOST_VERSION ? null : lastHostVersion;
    this.#state = { ...previous, lastHostVersion: HOST_VERSION };
    this.#saveState();

    // An empty variable counts as set: it switches analytics off.
    const appId = process.env.KIVO_RAREZAZ_TELEMETRY_APP_ID ?? BUILD?.analyticsAppId ?? '';
    this.available = appId !== '' && process.env.KIVO_RAREZAZ_SMOKE !== '1';
    if (!this.available) return;
    this.#store = new DurableSignalStore(join(dataDir, QUEUE_FILE));
    // The previous run may have been killed between saving the opt-out and deleting the queue.
    if (!this.enabled) this.#store.discard();
    this.#client = new TelemetryClient({
      appId,
      clientUser: this.#state.installId,
      store: this.#store,
      isTestMode: !source.shell.isPackaged,
      target: process.env.KIVO_RAREZAZ_TELEMETRY_URL || undefined,
      defaultParameters: () => defaultParameters(source),
    });
  }

  /** The user's choice. */
  get enabled(): boolean {
    return this.#state.enabled;
  }

  setEnabled(enabled: boolean): void {
    if (!this.available || enabled === this.enabled) return;
    this.#state = { ...this.#state, enabled };
    this.#saveState();
    if (enabled) {
      this.start();
    } else {
      this.#store?.discard();
      this.dispose();
    }
  }

  /** Starts delivery, beginning with what earlier runs left in the queue. */
  start(): void {
    if (!this.available || !this.enabled || this.#retryTimer) return;
    this.#retryTimer = setInterval(() => this.#client?.flush(), RETRY_INTERVAL_MS).unref();
    this.#scheduleFlush();
  }

  track(type: string, parameters?: SignalParameters): void {
    if (!this.#client || !this.enabled) return;
    try {
      this.#client.signal(type, parameters);
      this.#scheduleFlush();
    } catch (error) {
      console.warn('[telemetry] could not queue', type, (error as Error).message);
    }
  }

  error(id: string, message: string, category = 'app-state'): void {
    this.track('TelemetryDeck.Error.occurred', {
      'TelemetryDeck.Error.id': id,
      'TelemetryDeck.Error.message': scrub(message),
      'TelemetryDeck.Error.category': category,
    });
  }

  install(source: 'package' | 'cloud', result: InstallResult): void {
    if (result.ok) this.track('App.installed', { source });
    else if (result.reason !== 'cancelled') this.track('App.installFailed', { source, reason: result.reason });
  }

  /** Stops the timers. The queue stays on disk for the next start. */
  dispose(): void {
    clearTimeout(this.#flushTimer);
    clearInterval(this.#retryTimer);
    this.#flushTimer = undefined;
    this.#retryTimer = undefined;
  }

  /** Signals that arrive during the delay share one request. */
  #scheduleFlush(): void {
    this.#flushTimer ??= setTimeout(() => {
      this.#flushTimer = undefined;
      void this.#client?.flush();
    }, FLUSH_DELAY_MS).unref();
  }

  #saveState(): void {
    try {
      // Flushed, because a truncated file would read as a new install and undo an opt-out.
      writeJsonFile(this.#statePath, this.#state, { flush: true });
    } catch (error) {
      console.warn('[telemetry] could not save state:', (error as Error).message);
    }
  }
}

export function trackUpdateState(telemetry: Telemetry, state: UpdateState): void {
  if (state.phase === 'ready') telemetry.track('Host.updateDownloaded', { toVersion: state.version });
  if (state.phase === 'error') telemetry.error('host.update', state.message);
}

function readState(path: string): TelemetryState | undefined {
  const stored = readJsonFile(path);
  if (!isPlainRecord(stored)) return undefined;
  const { installId, enabled, lastHostVersion } = stored;
  if (typeof installId !== 'string' || installId === '') return undefined;
  return { installId, enabled: enabled !== false, ...(typeof lastHostVersion === 'string' && { lastHostVersion }) };
}

/** Removes the home folder, which contains the user's name, and truncates the message. */
function scrub(message: string): string {
  const home = homedir();
  const text = home.length > 1 ? message.replaceAll(home, '~') : message;
  // The cut may split a surrogate pair.
  return text.length > MAX_MESSAGE_CHARS ? `${text.slice(0, MAX_MESSAGE_CHARS).toWellFormed()}…` : text;
}
