// Follows one Builder turn to its end, across lost connections.

import type { BuilderSessionRef, BuilderTransport } from '#platform/builder-ui/builder-transport.ts';
import { type Failure, failureOf } from '#platform/runtime/transport/failure.ts';
import type { UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import type { BuilderInvokeRequest, BuilderStreamItem } from '#rarezaz/shared/stream-relay.ts';
import {
  applyBuilderEvent,
  newTurnState,
  parseBuilderEvent,
  type TurnEvent,
  type TurnState,
} from './builder-events.ts';
import type { ChatEnvironment } from './chat-environment.ts';
import { type AssistantChatItem, isEmptyReply, streamingItem } from './chat-items.ts';
import { type FoundTurn, findTurn, type ReconciledTurn } from './find-turn.ts';

const MAX_RESUBSCRIBE_ATTEMPTS = 6;

export type TurnEnding =
  /** A terminal event arrived; the turn state has the outcome. */
  | { readonly kind: 'finished' }
  | { readonly kind: 'cancelled' }
  /** The service answered the start of the turn, or a retry, with an HTTP error. */
  | { readonly kind: 'refused'; readonly failure: Failure }
  | ReconciledTurn
  | LostTurn;

/** The service is unreachable or has lost the turn. */
export interface LostTurn {
  readonly kind: 'lost';
  readonly lastSeq: number;
  readonly isOwn: boolean;
  /** Set if starting or retrying the turn threw. */
  readonly failure?: Failure;
}

type TurnStatus = FoundTurn | { readonly kind: 'cancelled' } | { readonly kind: 'failed'; readonly failure: Failure };

export interface TurnRunnerOptions {
  readonly transport: BuilderTransport;
  readonly session: BuilderSessionRef;
  readonly env: ChatEnvironment;
  readonly signal: AbortSignal;
  /** The message that the turn appends to. */
  readonly message: AssistantChatItem;
  /** Undefined if unknown. */
  readonly prompt: UnsentPrompt | undefined;
  readonly onEvent: (event: TurnEvent, turn: TurnState) => void;
}

/** Single use: call one of `send`, `resend` and `attach`. None of them rejects. */
export class TurnRunner {
  readonly #options: TurnRunnerOptions;
  #state: TurnState;
  #lastSeq = -1;
  /** The running turn is certainly the prompt's own, not another device's or one that was cancelled. */
  #isOwn = false;

  constructor(options: TurnRunnerOptions) {
    this.#options = options;
    this.#state = newTurnState(options.message);
  }

  get state(): TurnState {
    return this.#state;
  }

  /** The service certainly has the prompt in its history. */
  get isRecorded(): boolean {
    return this.#isOwn && this.#state.isRecorded;
  }

  async send(request: BuilderInvokeRequest): Promise<TurnEnding> {
    const { transport, signal, message } = this.#options;
    // A retry asks its own questions, and nothing waits for the answers to earlier ones.
    const blocks = message.blocks.filter(block => block.kind !== 'question' || block.status === 'answered');
    this.#state = newTurnState({ ...message, blocks });
    const failure = await this.#consume(() => transport.invoke(request, { signal }));
    if (failure?.status !== undefined && !signal.aborted) return { kind: 'refused', failure };
    this.#isOwn = this.#state.isRecorded || this.#state.sawTerminal;
    const ending = await this.#followToEnd();
    return ending.kind === 'lost' && failure ? { ...ending, failure } : ending;
  }

  /**
   * Retries a prompt whose connection was lost. So that no turn is paid twice, the prompt is sent again only if the
   * service confirms that it has neither a reply nor a running turn.
   */
  async resend(request: BuilderInvokeRequest, lost: LostTurn): Promise<TurnEnding> {
    this.#isOwn = lost.isOwn;
    const turnStatus = await this.#lookUpTurn();
    if (turnStatus.kind === 'cancelled' || turnStatus.kind === 'reconciled') return turnStatus;
    if (turnStatus.kind === 'absent') return this.send(request);
    if (turnStatus.kind === 'failed') {
      const { failure } = turnStatus;
      return failure.status === undefined ? { ...lost, failure } : { kind: 'refused', failure };
    }
    this.#lastSeq = lost.lastSeq;
    return this.#followToEnd();
  }

  /** Replays a turn that was already running, from its first event. */
  async attach(isRecorded: boolean): Promise<TurnEnding> {
    this.#isOwn = isRecorded;
    await this.#subscribe();
    const ending = await this.#followToEnd();
    if (ending.kind !== 'finished' || !isEmptyReply(this.#state.message)) return ending;
    // The turn ended just before the subscription, so its reply is only in the history.
    const turnStatus = await this.#lookUpTurn();
    return turnStatus.kind === 'reconciled' ? turnStatus : ending;
  }

  /** Starts new rounds of resubscriptions for as long as the service reports the turn as live. */
  async #followToEnd(): Promise<TurnEnding> {
    const { signal, message } = this.#options;
    let turnStatus = this.#lastSeq >= 0 ? await this.#resubscribe() : undefined;
    while (!this.#isOver()) {
      turnStatus ??= await this.#lookUpTurn();
      if (turnStatus.kind === 'cancelled' || turnStatus.kind === 'reconciled') return turnStatus;
      if (turnStatus.kind !== 'live') return this.#lostTurn();
      turnStatus = await this.#resubscribe();
    }
    // A cancelled stream can end without an error, so only the signal tells a cancel from a lost connection.
    if (signal.aborted) return { kind: 'cancelled' };
    turnStatus = this.#isOwn ? undefined : await this.#lookUpTurn();
    if (turnStatus?.kind === 'reconciled' || turnStatus?.kind === 'cancelled') return turnStatus;
    if (this.#isOwn) return { kind: 'finished' };
    this.#state = newTurnState(message);
    this.#lastSeq = -1;
    return this.#lostTurn();
  }

  /** One round of attempts, with backoff. Returns the turn's status if there is nothing left to subscribe to. */
  async #resubscribe(): Promise<TurnStatus | undefined> {
    const { env, signal } = this.#options;
    let attempt = 1;
    while (attempt <= MAX_RESUBSCRIBE_ATTEMPTS && !this.#isOver()) {
      await env.waitUntilVisibleAndOnline(signal);
      await env.sleepUnlessAborted(Math.min(500 * attempt, 2000), signal);
      if (signal.aborted) return undefined;
      // A subscription names only the session, whose running turn may be another device's by now.
      const turnStatus = await this.#lookUpTurn();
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

  async #lookUpTurn(): Promise<TurnStatus> {
    const { transport, session, signal, prompt } = this.#options;
    const request = transport.turnState(session).catch(error => ({ failure: failureOf(error) }));
    // A request on a dead connection can hang for long, and Cancel must not wait for it.
    const reply = await Promise.race([request, aborted(signal)]);
    if (!reply || signal.aborted) return { kind: 'cancelled' };
    if ('failure' in reply) return { kind: 'failed', failure: reply.failure };
    const turn = findTurn(reply, prompt);
    if (turn.kind === 'live') this.#isOwn = turn.isRecorded;
    return turn;
  }

  #isOver(): boolean {
    return this.#state.sawTerminal || this.#options.signal.aborted;
  }

  #lostTurn(): LostTurn {
    return { kind: 'lost', lastSeq: this.#lastSeq, isOwn: this.#isOwn };
  }
}

const aborted = (signal: AbortSignal): Promise<undefined> =>
  new Promise(resolve => signal.addEventListener('abort', () => resolve(undefined), { once: true }));
