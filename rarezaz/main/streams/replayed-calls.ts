import type { AgentStreamItem } from '#platform/runtime/transport/transport.ts';

/** In a replay, what followed a call comes right behind it. */
export const ANSWER_MS = 1000;

const ENDS = ['done', 'error'];
const GOES_ON = ['assistant-text', 'thinking', 'tool-result', 'result'];

/**
 * A turn that is followed from its start brings up all calls that its agent has made to this device. Runs only those whose
 * results the agent still waits for. Others may be slow or cost credits.
 */
export class ReplayedCalls {
  readonly #run: (call: AgentStreamItem) => void;
  #timer: NodeJS.Timeout | undefined;
  /** Undefined once the agent has waited for a call: from then on, the turn is live. */
  #held: AgentStreamItem[] | undefined = [];
  #openTools = 0;

  constructor(run: (call: AgentStreamItem) => void) {
    this.#run = run;
  }

  /** Takes the turn's next item. Returns true if nobody else may handle it now. */
  hold(item: AgentStreamItem): boolean {
    if (!this.#held) return false;
    const type: string = item.ev.type;
    if (type === 'device-tool-call') {
      clearTimeout(this.#timer);
      this.#timer = setTimeout(() => this.#runHeld(), ANSWER_MS);
      return this.#held.push(item) > 0;
    }
    // The session may have got another name since.
    if (type === 'session-renamed') return true;
    if (type === 'tool-use') this.#openTools++;
    if (type === 'tool-result') this.#openTools--;
    // An agent may call several tools at once, and goes on when it has all of their results.
    if (ENDS.includes(type) || (GOES_ON.includes(type) && this.#openTools <= 0)) this.#held = [];
    return false;
  }

  #runHeld(): void {
    const calls = this.#held;
    if (!calls?.length) return;
    this.#held = undefined;
    for (const call of calls) this.#run(call);
  }
}
