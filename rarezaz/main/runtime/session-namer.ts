import { withTimeout } from '#base/with-timeout.ts';

const NAMING_TIMEOUT_MS = 1000;
const RETRY_COOLDOWN_MS = 60_000;

/**
 * Auto-names sessions after user actions, with a timeout and a cooldown so that a slow service doesn't delay clicks.
 */
export class SessionNamer {
  /** Earliest retry time by session id. */
  readonly #retryAt = new Map<string, number>();

  /**
   * Returns the new name, or null if there is none or `requestName` times out. `requestName` then continues in the
   * background.
   */
  async name(sessionId: string, requestName: () => Promise<string | null>): Promise<string | null> {
    if (Date.now() < (this.#retryAt.get(sessionId) ?? 0)) return null;
    this.#retryAt.set(sessionId, Number.POSITIVE_INFINITY);
    return withTimeout(NAMING_TIMEOUT_MS, this.#attempt(sessionId, requestName), null);
  }

  async #attempt(sessionId: string, requestName: () => Promise<string | null>): Promise<string | null> {
    let name: string | null = null;
    try {
      name = await requestName();
      return name;
    } finally {
      if (name === null) this.#retryAt.set(sessionId, Date.now() + RETRY_COOLDOWN_MS);
      else this.#retryAt.delete(sessionId);
    }
  }
}
