// Follows one Builder turn to its end, across lost connections.

import type { BuilderSessionRef, BuilderTransport } from '#platform/builder-ui/builder-transport.ts';
import { type Failure, failureOf } from '#platform/runtime/transport/failure.ts';
import type { BuilderInvokeRequest, BuilderStreamItem } from '#rarezaz/shared/stream-relay.ts';
import {
  applyBuilderEvent,
  newTurnState,
  parseBuilderEvent,
  type TurnEvent,
  type TurnState,
} from './builder-events.ts';
import type { ChatEnvironment } from './chat-environment.ts';
import {
  type AssistantChatItem,
  answeredPrompts,
  type BuilderChatItem,
  promptsOf,
  readChatHistory,
  streamingItem,
} from './chat-items.ts';

const MAX_RESUBSCRIBE_ATTEMPTS = 6;

export type TurnEnding =
  /** A terminal event arrived; the turn state has the outcome. */
  | { readonly kind: 'finished' }
  | { readonly kind: 'cancelled' }
  /** The service answered the start of the turn, or a retry, with an HTTP error. */
  | { readonly kind: 'refused'; readonly failure: Failure }
  | Reconciled
  /** The service is unreachable or has lost the turn. `failure` is set if starting or retrying it threw. */
  | { readonly kind: 'lost'; readonly lastSeq: number; readonly failure?: Failure };

/** The stream was lost, but the service has finished the turn. */
interface Reconciled {
  readonly kind: 'reconciled';
  /** The whole history. */
  readonly items: readonly BuilderChatItem[];
  /** Another device has started a turn since. */
  readonly isNextLive: boolean;
}

/** What the service knows of a turn. "absent": it never got the prompt, or has lost the turn, as after a restart. */
type TurnStatus =
  | { readonly kind: 'live' | 'absent' }
  | { readonly kind: 'cancelled' }
  | Reconciled
  | { readonly kind: 'failed'; readonly failure: Failure };

export interface TurnRunnerOptions {
  readonly transport: BuilderTransport;
  readonly session: BuilderSessionRef;
  readonly env: ChatEnvironment;
  readonly signal: AbortSignal;
  /** The message that the turn appends to. */
  readonly message: AssistantChatItem;
  /** What the chat shows when the turn begins. */
  readonly chatItems: readonly BuilderChatItem[];
  readonly onEvent: (event: TurnEvent, turn: TurnState) => void;
}

/** Single use: call one of `send`, `resend` and `attach`. None of them rejects. */
export class TurnRunner {
  readonly #options: TurnRunnerOptions;
  #state: TurnState;
  #lastSeq = -1;

  constructor(options: TurnRunnerOptions) {
    this.#options = options;
    this.#state = newTurnState(options.message);
  }

  get state(): TurnState {
    return this.#state;
  }

  async send(request: BuilderInvokeRequest): Promise<TurnEnding> {
    const { transport, signal, message } = this.#options;
    // A retry asks its own questions, and nothing waits for the answers to earlier ones.
    const blocks = message.blocks.filter(block => block.kind !== 'question' || block.status === 'answered');
    this.#state = newTurnState({ ...message, blocks });
    const failure = await this.#consume(() => transport.invoke(request, { signal }));
    if (failure?.status !== undefined && !signal.aborted) return { kind: 'refused', failure };
    const ending = await this.#followToEnd(request.prompt);
    return ending.kind === 'lost' && failure ? { ...ending, failure } : ending;
  }

  /**
   * Retries a prompt whose connection was lost. So that no turn is paid twice, the prompt is sent again only if the
   * service confirms that it has neither a reply nor a running turn.
   */
  async resend(request: BuilderInvokeRequest, lastSeq: number): Promise<TurnEnding> {
    const hadStarted = lastSeq >= 0 || this.#state.message.blocks.length > 0;
    const turnStatus = await this.#lookUpTurn(request.prompt, hadStarted);
    if (turnStatus.kind === 'cancelled' || turnStatus.kind === 'reconciled') return turnStatus;
    if (turnStatus.kind === 'absent') return this.send(request);
    if (turnStatus.kind === 'failed') {
      const { failure } = turnStatus;
      return failure.status === undefined ? { kind: 'lost', lastSeq, failure } : { kind: 'refused', failure };
    }
    this.#lastSeq = lastSeq;
    return this.#followToEnd(request.prompt);
  }

  /** Replays a turn that was already running, from its first event. */
  async attach(prompt?: string): Promise<TurnEnding> {
    await this.#subscribe();
    const ending = await this.#followToEnd(prompt);
    if (ending.kind !== 'finished' || this.#state.gotContent) return ending;
    // The turn ended just before the subscription, so its reply is only in the history.
    const turnStatus = await this.#lookUpTurn(prompt);
    return turnStatus.kind === 'reconciled' ? turnStatus : ending;
  }

  /** Starts new rounds of resubscriptions for as long as the service reports the turn as live. */
  async #followToEnd(prompt?: string): Promise<TurnEnding> {
    const { signal } = this.#options;
    let turnStatus = this.#lastSeq >= 0 ? await this.#resubscribe(prompt) : undefined;
    while (!this.#isOver()) {
      turnStatus ??= await this.#lookUpTurn(prompt);
      if (turnStatus.kind === 'cancelled' || turnStatus.kind === 'reconciled') return turnStatus;
      if (turnStatus.kind !== 'live') return { kind: 'lost', lastSeq: this.#lastSeq };
      turnStatus = await this.#resubscribe(prompt);
    }
    // A cancelled stream can end without an error, so only the signal tells a cancel from a lost connection.
    return { kind: signal.aborted ? 'cancelled' : 'finished' };
  }

  /** One round of attempts, with backoff. Returns the turn's status if there is nothing left to subscribe to. */
  async #resubscribe(prompt?: string): Promise<TurnStatus | undefined> {
    const { env, signal } = this.#options;
    let attempt = 1;
    while (attempt <= MAX_RESUBSCRIBE_ATTEMPTS && !this.#isOver()) {
      await env.waitUntilVisibleAndOnline(signal);
      await env.sleepUnlessAborted(Math.min(500 * attempt, 2000), signal);
      if (signal.aborted) return undefined;
      // A subscription names only the session, whose running turn may be another device's by now.
      const turnStatus = await this.#lookUpTurn(prompt);
      if (turnStatus.kind !== 'live' && turnStatus.kind !== 'failed') return turnStatus;
      const failure = await this.#subscribe();
      // A failure while hidden or offline says nothing about the service, so it doesn't use up an attempt.
      if (!failure || env.isVisibleAndOnline()) attempt++;
    }
    return undefined;
  }

  #subscribe(): Promise<Failure | undefined> {
    const { transport, session, signal } = this.#options;
    const fromSeq = this.#lastSeq;
    return this.#consume(() => transport.subscribe({ ...session, fromSeq }, { signal }), fromSeq < 0);
  }

  /**
   * Applies a stream's events. Returns its failure instead of throwing.
   * A replay of the whole turn replaces the message, but only once it delivers something.
   */
  async #consume(open: () => AsyncIterable<BuilderStreamItem>, isReplay = false): Promise<Failure | undefined> {
    let restart = isReplay ? newTurnState(streamingItem(this.#state.message.id)) : undefined;
    try {
      for await (const { ev, seq } of open()) {
        if (seq !== null) this.#lastSeq = Math.max(this.#lastSeq, seq);
        const event = parseBuilderEvent(ev);
        this.#state = applyBuilderEvent(restart ?? this.#state, event);
        restart = undefined;
        this.#options.onEvent(event, this.#state);
        // The service may keep the connection open.
        if (event.type === 'done') break;
      }
      return undefined;
    } catch (error) {
      return failureOf(error);
    }
  }

  /** Without `prompt`, whichever turn came last counts. */
  async #lookUpTurn(prompt?: string, hasStarted = this.#lastSeq >= 0 || this.#state.gotContent): Promise<TurnStatus> {
    const { transport, session, signal, chatItems } = this.#options;
    const request = transport.turnState(session).catch(error => ({ failure: failureOf(error) }));
    // A request on a dead connection can hang for long, and Cancel must not wait for it.
    const reply = await Promise.race([request, aborted(signal)]);
    if (!reply || signal.aborted) return { kind: 'cancelled' };
    if ('failure' in reply) return { kind: 'failed', failure: reply.failure };
    const items = readChatHistory(reply.messages);
    return findTurn(items, { prompt, hasStarted, chatItems, isAnyLive: reply.live });
  }

  #isOver(): boolean {
    return this.#state.sawTerminal || this.#options.signal.aborted;
  }
}

interface SoughtTurn extends Pick<TurnRunnerOptions, 'chatItems'> {
  readonly prompt: string | undefined;
  /** Some of its events have arrived. */
  readonly hasStarted: boolean;
  readonly isAnyLive: boolean;
}

/** Finds out from the service's history what became of a turn. */
function findTurn(
  items: readonly BuilderChatItem[],
  { prompt, hasStarted, chatItems, isAnyLive }: SoughtTurn,
): TurnStatus {
  const ended: TurnStatus = { kind: 'reconciled', items, isNextLive: false };
  if (prompt === undefined) return isAnyLive ? { kind: 'live' } : ended;

  const prompts = promptsOf(items);
  // Prompts such as "Continue building" repeat. Unless this turn has started, a match may be an earlier one.
  const earlierRepeats = isAnyLive || hasStarted ? 0 : trailingRepeats(answeredPrompts(chatItems), prompt);
  if (trailingRepeats(prompts, prompt) > earlierRepeats) {
    if (isAnyLive) return { kind: 'live' };
    return items.at(-1)?.role === 'assistant' ? ended : { kind: 'absent' };
  }
  if (!hasStarted) return { kind: 'absent' };
  const shown = promptsOf(chatItems);
  const countIn = (texts: readonly string[]) => texts.filter(text => text === prompt).length;
  // The service records a prompt only once its agent runs, which can be long after the turn's first event. Until then,
  // it lacks this prompt, and has none that the chat doesn't show.
  const isUnrecorded = countIn(prompts) < countIn(shown) && shown.includes(prompts.at(-1) ?? prompt);
  if (isAnyLive && isUnrecorded) return { kind: 'live' };
  return prompts.includes(prompt) ? { ...ended, isNextLive: isAnyLive } : { kind: 'absent' };
}

/** How many of the last prompts in a row have this text. */
const trailingRepeats = (prompts: readonly string[], text: string): number =>
  prompts.length - 1 - prompts.findLastIndex(prompt => prompt !== text);

const aborted = (signal: AbortSignal): Promise<undefined> =>
  new Promise(resolve => signal.addEventListener('abort', () => resolve(undefined), { once: true }));
