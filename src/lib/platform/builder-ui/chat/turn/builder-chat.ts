// The Builder chat without its UI: the messages, one turn at a time, retries, token totals and notifications.
import { createObservable, type Listener, type Observable } from '#base/observable.ts';
import type { AgentAnswers } from '#platform/agent/transcript-blocks.ts';
import type { BuilderSessionRef, BuilderTransport } from '#platform/builder-ui/builder-transport.ts';
import type { Failure } from '#platform/runtime/transport/failure.ts';
import type { UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import { type BuilderTurnState, EMPTY_TOKEN_STATS, type TokenStats } from '#rarezaz/shared/builder.ts';
import type { ModelTier } from '#rarezaz/shared/cloud.ts';
import { addTokenStats, tokenTotal, type Usage, usageBetween, usageToStats } from '#rarezaz/shared/token-stats.ts';
import type { TurnEvent, TurnState } from './builder-events.ts';
import type { ChatEnvironment } from './chat-environment.ts';
import {
  type AssistantChatItem,
  type BuilderChatItem,
  type ChatAttachment,
  promptsOf,
  readChatHistory,
  streamingItem,
  type UserChatItem,
} from './chat-items.ts';
import { findTurn, type ReconciledTurn } from './find-turn.ts';
import { type LostTurn, type TurnEnding, TurnRunner } from './turn-runner.ts';

const AUTO_RETRY_SECONDS = 10;
const CANCELLED_TURN_POLL_MS = 3000;

export interface BuilderChatState {
  readonly items: readonly BuilderChatItem[];
  /** A turn is running. */
  readonly pending: boolean;
  /** The service goes on with a turn that was cancelled. */
  readonly stillWorking: boolean;
  readonly bootPhase: string | null;
  readonly compacting: boolean;
  readonly liveTurn: TokenStats | null;
  readonly tokenStats: TokenStats;
  readonly lastTurn: TokenStats | null;
  /** Seconds until the last message's prompt is resent automatically; null if no resend is armed. */
  readonly autoRetryIn: number | null;
  /** The last prompt, until the service is known to have it. */
  readonly unconfirmedPrompt: UnsentPrompt | undefined;
}

export interface BuilderChatOptions extends BuilderSessionRef {
  readonly transport: BuilderTransport;
  readonly modelTier: ModelTier;
  readonly initialMessages: readonly unknown[];
  /** A turn was still running when the chat was opened. */
  readonly liveTurnActive: boolean;
  /** A prompt that isn't in the history yet, although the live turn may be its own. */
  readonly unrecordedPrompt?: UnsentPrompt | undefined;
  readonly initialTokenStats?: TokenStats | undefined;
  /** Looks up a message of the `builder` namespace. */
  readonly translate: (key: ChatMessageKey) => string;
  readonly onSpecUpdated?: (spec: unknown, warnings: readonly string[]) => void;
  readonly onSessionRenamed?: (name: string) => void;
  /** A "done" event arrived. */
  readonly onTurnDone?: () => void;
  /** Called for every turn, whatever its outcome, and again once the service has ended one that was cancelled. */
  readonly onTurnEnd?: (end: BuilderTurnEnd) => void;
}

/** One of `OUTCOMES`, or a `TurnState` outcome. Open-ended, because the service names the subtypes of its results. */
export type BuilderTurnOutcome = string;

export interface BuilderTurnEnd {
  readonly outcome: BuilderTurnOutcome;
  readonly usage: Usage | null;
  readonly durationMs: number;
}

type Notice = 'question' | 'paused' | 'error' | 'done';
type ChatMessageKey =
  | `chat.${'ulvoActiveError' | 'insufficientCredits' | 'connectionLost' | 'continuePrompt'}`
  | `turnNotify.${Notice}${'Title' | 'Body'}`;

const OUTCOMES = {
  cancelled: 'cancelled',
  refused: 'error_blocked',
  reconciled: 'reconciled',
  lost: 'error_network',
} as const;

const IDLE = { pending: false, stillWorking: false, bootPhase: null, compacting: false, liveTurn: null } as const;

interface CancelledTurn {
  readonly itemId: string;
  readonly prompt: UnsentPrompt | undefined;
  readonly startedAt: number;
}

export class BuilderChat {
  readonly #options: () => BuilderChatOptions;
  readonly #env: ChatEnvironment;
  readonly #store: Observable<BuilderChatState>;
  #turn: AbortController | undefined;
  #countdown: AbortController | undefined;
  /** The last turn, if it ended as a lost connection. */
  #lost: { readonly itemId: string; readonly prompt: UnsentPrompt | undefined; readonly turn: LostTurn } | undefined;
  /** The last turn that the service accepted, if it was cancelled. */
  #cancelled: CancelledTurn | undefined;
  #cancelledWait: AbortController | undefined;
  /** How many prompts the service's history is known to have. */
  #recordedPrompts: number;
  #isClosed = false;

  /** `options` is called at each use, so that the latest tier and callbacks apply. */
  constructor(options: () => BuilderChatOptions, env: ChatEnvironment) {
    this.#options = options;
    this.#env = env;
    const { initialMessages, unrecordedPrompt, initialTokenStats = EMPTY_TOKEN_STATS } = options();
    const history = readChatHistory(initialMessages);
    this.#recordedPrompts = promptsOf(history).length;
    this.#store = createObservable<BuilderChatState>({
      ...IDLE,
      items: unrecordedPrompt
        ? [...history, { id: env.newClientId(), role: 'user', text: unrecordedPrompt.text }]
        : history,
      tokenStats: initialTokenStats,
      lastTurn: null,
      autoRetryIn: null,
      unconfirmedPrompt: unrecordedPrompt,
    });
  }

  readonly getState = (): BuilderChatState => this.#store.getState();
  readonly subscribe = (listener: Listener<BuilderChatState>): (() => void) => this.#store.subscribe(listener);

  /** Re-attaches to the turn that was running when the chat was opened, if any. */
  open(): void {
    if (this.#options().liveTurnActive) void this.#attach();
  }

  /** Stops the stream and the countdown for good. Nothing is reported afterwards. */
  close(): void {
    this.#isClosed = true;
    this.cancel();
    this.#cancelledWait?.abort();
    this.cancelAutoRetry();
  }

  /** Returns false, and does nothing, for a blank text or while a turn is running. */
  readonly send = (text: string, attachments: readonly ChatAttachment[] = []): boolean => {
    const { items, pending } = this.getState();
    if (pending || text.trim() === '') return false;
    const id = this.#env.newClientId();
    const prompt: UserChatItem = {
      id,
      role: 'user',
      text: text.trim(),
      ...(attachments.length > 0 && { attachments }),
    };
    const reply = streamingItem(this.#env.newClientId());
    this.#store.set({ items: [...items, prompt, reply] });
    void this.#runPrompt(prompt, reply).then(outcome => {
      // Only a fresh prompt arms the countdown, so each is resent automatically at most once.
      if (outcome === 'error' || outcome === 'error_network') void this.#countDownToRetry(reply.id);
    });
    return true;
  };

  readonly continueBuilding = (): void => void this.send(this.#options().translate('chat.continuePrompt'));

  /** Runs the prompt before this assistant message again. The new reply is appended to the same message. */
  readonly retryMessage = (itemId: string): void => {
    const { items, pending } = this.getState();
    const index = items.findIndex(({ id }) => id === itemId);
    const [prompt, reply] = [items[index - 1], items[index]];
    if (pending || prompt?.role !== 'user' || reply?.role !== 'assistant') return;
    void this.#runPrompt(prompt, streamingItem(itemId, reply.blocks));
  };

  readonly cancel = (): void => this.#turn?.abort();

  readonly cancelAutoRetry = (): void => {
    this.#countdown?.abort();
    this.#store.set({ autoRetryIn: null });
  };

  readonly answerQuestion = async (questionId: string, answers: AgentAnswers): Promise<void> => {
    await this.#options().transport.answerQuestion({ ...this.#session(), questionId, answers });
    // The service is back and the turn goes on. Only its stream marks the question as answered.
    if (this.#lost && !this.#isClosed) this.retryMessage(this.#lost.itemId);
  };

  #runPrompt({ text, attachments }: UserChatItem, reply: AssistantChatItem): Promise<BuilderTurnOutcome> {
    const { modelTier } = this.#options();
    const request = {
      ...this.#session(),
      prompt: text,
      modelTier,
      ...(attachments && { hotAttachments: attachments }),
    };
    const lost = this.#lost?.itemId === reply.id ? this.#lost : undefined;
    const prompt = lost?.prompt ?? { text, earlierPrompts: this.#recordedPrompts };
    this.#store.set({ unconfirmedPrompt: prompt });
    return this.#runTurn(
      reply,
      prompt,
      runner => (lost ? runner.resend(request, lost.turn) : runner.send(request)),
      (ending, { message }) => this.#replace(this.#finalMessage(message, ending)),
    );
  }

  async #attach(): Promise<void> {
    const { items, unconfirmedPrompt } = this.getState();
    const last = items.at(-1);
    const recorded = last?.role === 'user' ? { text: last.text, earlierPrompts: this.#recordedPrompts - 1 } : undefined;
    const prompt = unconfirmedPrompt ?? recorded;
    const placeholder = streamingItem(this.#env.newClientId());
    this.#store.set({ items: [...items, placeholder] });
    await this.#runTurn(
      placeholder,
      prompt,
      runner => runner.attach(!unconfirmedPrompt),
      (ending, { message }) => {
        // Without its prompt, a lost turn can't be retried.
        if (ending.kind === 'lost' && !prompt) {
          return this.getState().items.filter(({ id }) => id !== placeholder.id);
        }
        // It isn't retried automatically, which the usual text would promise.
        const failure = { message: this.#options().translate('turnNotify.errorTitle') };
        return this.#replace(this.#finalMessage(message, ending.kind === 'lost' ? { ...ending, failure } : ending));
      },
    );
  }

  /** `finalItems` gives the chat's items once the turn has ended, unless the service's history replaces them. */
  async #runTurn(
    message: AssistantChatItem,
    prompt: UnsentPrompt | undefined,
    run: (runner: TurnRunner) => Promise<TurnEnding>,
    finalItems: (ending: TurnEnding, turn: TurnState) => readonly BuilderChatItem[],
  ): Promise<BuilderTurnOutcome> {
    this.cancelAutoRetry();
    this.#cancelledWait?.abort();
    this.#turn = new AbortController();
    this.#store.set({ items: this.#replace(message), pending: true, stillWorking: false });
    const startedAt = this.#env.now();
    const runner = new TurnRunner({
      transport: this.#options().transport,
      session: this.#session(),
      env: this.#env,
      signal: this.#turn.signal,
      message,
      prompt,
      onEvent: (event, turn) => this.#onEvent(event, turn),
    });

    const ending = await run(runner);
    const { usage } = runner.state;
    const outcome = ending.kind === 'finished' ? runner.state.outcome : OUTCOMES[ending.kind];
    const items =
      ending.kind === 'reconciled' ? this.#withRecord(message.id, prompt, ending) : finalItems(ending, runner.state);
    this.#turn = undefined;
    if (ending.kind === 'reconciled') this.#confirm(ending.recordedPrompts);
    else if (prompt && runner.isRecorded && ending.kind !== 'lost') this.#confirm(prompt.earlierPrompts + 1);
    // A refused prompt, for example while signed out, says nothing about the turn before it.
    if (ending.kind !== 'refused') {
      this.#lost = ending.kind === 'lost' ? { itemId: message.id, prompt, turn: ending } : undefined;
      this.#cancelled = ending.kind === 'cancelled' ? { itemId: message.id, prompt, startedAt } : undefined;
    }
    this.#store.set({ ...IDLE, items });
    if (!this.#isClosed) {
      this.#reportEnd({ outcome, usage, durationMs: this.#env.now() - startedAt });
      if (this.#cancelled) void this.#awaitCancelled(this.#cancelled);
      if (ending.kind === 'reconciled' && ending.isNextLive) void this.#attach();
    }
    return outcome;
  }

  /** Cancelling ends only the stream. If the service goes on with the turn, the chat shows its result in the end. */
  async #awaitCancelled({ itemId, prompt, startedAt }: CancelledTurn): Promise<void> {
    this.#cancelledWait = new AbortController();
    const state = await this.#untilIdle(this.#cancelledWait.signal);
    if (!state) return;
    const turn = findTurn(state, prompt);
    this.#cancelled = undefined;
    this.#store.set({
      stillWorking: false,
      ...(turn.kind === 'reconciled' && { items: this.#withRecord(itemId, prompt, turn) }),
    });
    this.#reportEnd({ outcome: OUTCOMES.reconciled, usage: null, durationMs: this.#env.now() - startedAt });
  }

  /** Polls until the service runs no turn. Resolves to undefined if aborted. */
  async #untilIdle(signal: AbortSignal): Promise<BuilderTurnState | undefined> {
    while (!signal.aborted) {
      const request = this.#options().transport.turnState(this.#session());
      const state = await request.catch(() => undefined);
      if (signal.aborted) break;
      if (state) {
        this.#recordedPrompts = promptsOf(readChatHistory(state.messages)).length;
        if (!state.live) return state;
        this.#store.set({ stillWorking: true });
      }
      await this.#env.sleepUnlessAborted(CANCELLED_TURN_POLL_MS, signal);
      await this.#env.waitUntilVisibleAndOnline(signal);
    }
    return undefined;
  }

  #confirm(recordedPrompts: number): void {
    this.#recordedPrompts = recordedPrompts;
    this.#store.set({ unconfirmedPrompt: undefined });
  }

  #reportEnd(end: BuilderTurnEnd): void {
    void this.#refreshTokenStats(end.usage && usageToStats(end.usage));
    this.#options().onTurnEnd?.(end);
  }

  #onEvent(event: TurnEvent, { message, bootPhase, compacting, liveTurn, outcome }: TurnState): void {
    if (this.#isClosed) return;
    this.#store.set({ items: this.#replace(message), bootPhase, compacting, liveTurn });
    const { onSessionRenamed, onSpecUpdated, onTurnDone } = this.#options();
    if (event.type === 'session-renamed') onSessionRenamed?.(event.name);
    else if (event.type === 'spec-updated') onSpecUpdated?.(event.spec, event.warnings);
    else if (event.type === 'ask-user-question') this.#notify('question');
    else if (event.type === 'error') this.#notify(outcome === 'error_paused' ? 'paused' : 'error');
    else if (event.type === 'done') {
      onTurnDone?.();
      if (message.status === 'done') this.#notify('done');
    }
  }

  #finalMessage(message: AssistantChatItem, ending: TurnEnding): AssistantChatItem {
    const { translate } = this.#options();
    const failed = (errorMessage: string): AssistantChatItem => ({ ...message, status: 'error', errorMessage });
    if (ending.kind === 'lost') return failed(ending.failure?.message ?? translate('chat.connectionLost'));
    if (ending.kind === 'refused') {
      const key = blockedErrorMessageKey(ending.failure);
      return failed(key ? translate(`chat.${key}`) : ending.failure.message);
    }
    return message.status === 'streaming' ? { ...message, status: 'done' } : message;
  }

  async #countDownToRetry(itemId: string): Promise<void> {
    this.#countdown = new AbortController();
    const { signal } = this.#countdown;
    for (let left = AUTO_RETRY_SECONDS; left > 0; left--) {
      this.#store.set({ autoRetryIn: left });
      await this.#env.sleepUnlessAborted(1000, signal);
      if (signal.aborted) return;
    }
    this.retryMessage(itemId);
  }

  async #refreshTokenStats(turnUsage: TokenStats | null): Promise<void> {
    // If the totals can't be fetched, the turn's own usage is added to the last known ones.
    const totals = await this.#options()
      .transport.tokenUsage(this.#session())
      .catch(() => undefined);
    const { tokenStats, lastTurn } = this.getState();
    if (totals) {
      const difference = usageBetween(tokenStats, totals);
      this.#store.set({
        tokenStats: totals,
        lastTurn: tokenTotal(difference) > 0 ? difference : (turnUsage ?? lastTurn),
      });
    } else if (turnUsage) {
      this.#store.set({ tokenStats: addTokenStats(tokenStats, turnUsage), lastTurn: turnUsage });
    }
  }

  #notify(notice: Notice): void {
    const { translate, appId } = this.#options();
    const [title, body] = [translate(`turnNotify.${notice}Title`), translate(`turnNotify.${notice}Body`)];
    this.#env.notify({ title, body, tag: `kivo-builder-${appId}` });
  }

  /** The items with the service's record of a turn in its place. Prompts that the service refused are only here. */
  #withRecord(itemId: string, prompt: UnsentPrompt | undefined, { items }: ReconciledTurn): readonly BuilderChatItem[] {
    const shown = this.getState().items;
    const index = shown.findIndex(({ id }) => id === itemId);
    return [...shown.slice(0, prompt ? index - 1 : 0), ...items, ...shown.slice(index + 1)];
  }

  /** The items with this message in place of its older version. All other items keep their identity. */
  #replace(message: AssistantChatItem): readonly BuilderChatItem[] {
    return this.getState().items.map(item => (item.id === message.id ? message : item));
  }

  #session(): BuilderSessionRef {
    const { appId, sessionId } = this.#options();
    return { appId, sessionId };
  }
}

function blockedErrorMessageKey({ message, code }: Failure): 'ulvoActiveError' | 'insufficientCredits' | undefined {
  if (message === 'ulvo_run_active') return 'ulvoActiveError';
  return code === 'insufficient_credits' ? 'insufficientCredits' : undefined;
}
