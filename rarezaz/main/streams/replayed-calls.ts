import type { AgentStreamItem } from '#platform/runtime/transport/transport.ts';

/** In a replay, what followed a call comes right behind it. */
export const ANSWER_MS = 1000;
/** The wait is split up, because after other work an overdue timer fires before the host reads on. */
const ANSWER_STEPS = 10;

const ENDS = ['done', 'error'];
const GOES_ON = ['assistant-text', 'thinking', 'tool-result', 'result'];

/**
 * A turn that is followed from its start brings up all calls that its agent has made to this device. Runs only those whose
 * results the agent still waits for. Others may be slow or cost credits.
 */
export class ReplayedCalls {
  readonly #run: (call: AgentStreamItem) => void;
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
      this.#held.push(item);
      this.#awaitAnswer(item);
      return true;
    }
    // The session may have got another name since.
    if (type === 'session-renamed') return true;
    if (type === 'tool-use') this.#openTools++;
    if (type === 'tool-result') this.#openTools--;
    // An agent may call several tools at once, and goes on when it has all of their results.
    if (ENDS.includes(type) || (GOES_ON.includes(type) && this.#openTools <= 0)) this.#held = [];
    return false;
  }

  #awaitAnswer(latest: AgentStreamItem, stepsLeft = ANSWER_STEPS): void {
    setTimeout(() => {
      const calls = this.#held;
      if (calls?.at(-1) !== latest) return;
      if (stepsLeft > 1) return this.#awaitAnswer(latest, stepsLeft - 1);
      this.#held = undefined;
      for (const call of calls) this.#run(call);
    }, ANSWER_MS / ANSWER_STEPS);
  }
}
