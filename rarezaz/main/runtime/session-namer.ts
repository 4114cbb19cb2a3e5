import { withTimeout } from '#base/with-timeout.ts';

const NAMING_TIMEOUT_MS = 1000;
const REST_MS = 60_000;

/** Names sessions beside the clicks that give them a meaning. A slow or silent service never holds a click up for long. */
export class SessionNamer {
  /** Session to the time before which it isn't tried again. */
  readonly #restsUntil = new Map<string, number>();

  /**
   * The new name, or null when there is none or none yet: a late one shows when sessions are next listed. `ask` is the
   * whole attempt.
   */
  async name(sessionId: string, ask: () => Promise<string | null>): Promise<string | null> {
    if (Date.now() < (this.#restsUntil.get(sessionId) ?? 0)) return null;
    this.#restsUntil.set(sessionId, Number.POSITIVE_INFINITY);
    return withTimeout(NAMING_TIMEOUT_MS, this.#attempt(sessionId, ask), null);
  }

  async #attempt(sessionId: string, ask: () => Promise<string | null>): Promise<string | null> {
    let name: string | null = null;
    try {
      name = await ask();
      return name;
    } finally {
      if (name === null) this.#restsUntil.set(sessionId, Date.now() + REST_MS);
      else this.#restsUntil.delete(sessionId);
    }
  }
}
