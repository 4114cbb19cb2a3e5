/*
 * Keeps a Builder session's messages, token totals and open questions in memory while its turns
 * stream through. `record` stores the prompt, folds each event into the reply's blocks before
 * handing it on, and stores the reply once the source ends. `waitForAnswers` and `answer` meet in
 * the map of open questions. A new `record` clears that map and ends the turn before it.
 */
import {
  type AgentAnswers,
  answerQuestionBlock,
  appendQuestionBlock,
  appendTextBlock,
  appendThinkingBlock,
  appendToolBlock,
  finalTextOf,
  type QuestionBlock,
  setLastToolResult,
  type TranscriptBlock,
} from '#platform/agent/transcript-blocks.ts';
import type { UiMessage } from '#platform/agent/transcript-replay.ts';
import { EMPTY_TOKEN_STATS, type TokenStats } from '#rarezaz/shared/builder.ts';
import { addTokenStats, type Usage, usageToStats } from '#rarezaz/shared/token-stats.ts';
import type { TurnEvents } from './turn.ts';

/** The events that leave something in a transcript. */
type RecordedEvent =
  | { readonly type: 'assistant-text' | 'thinking'; readonly text: string }
  | { readonly type: 'tool-use'; readonly name: string; readonly input?: unknown }
  | { readonly type: 'tool-result'; readonly content?: unknown; readonly is_error?: boolean }
  | ({ readonly type: 'ask-user-question' } & Pick<QuestionBlock, 'questionId' | 'questions'>)
  | { readonly type: 'question-answered'; readonly questionId: string; readonly answers: AgentAnswers }
  | { readonly type: 'result'; readonly usage?: Usage };

/** What the service remembers of one Builder session. */
export class BuilderTranscript {
  /** A running turn has only its prompt here. Its reply is added when it ends. */
  readonly messages: UiMessage[] = [];
  tokenStats: TokenStats = EMPTY_TOKEN_STATS;
  /**
   * By question id: the function that resolves the promise `waitForAnswers` gave out.
   */
  readonly #openQuestions = new Map<string, (answers: AgentAnswers) => void>();
  /** Resolves when a newer prompt ends the running turn. */
  #replaced = Promise.withResolvers<undefined>();

  /** Passes a turn's events through and stores its prompt and reply, unless a newer prompt ends the turn. */
  async *record(prompt: string, events: TurnEvents): AsyncGenerator<unknown> {
    // As in any generator, nothing here runs before the first `next()`. The promises of cleared
    // questions stay pending, and a late answer to one gets false.
    this.#openQuestions.clear();
    this.#replaced.resolve(undefined);
    this.#replaced = Promise.withResolvers();
    // Kept in a local constant because the next prompt replaces the field. This turn must race
    // against its own promise, not its successor's.
    const { promise: replaced } = this.#replaced;
    this.messages.push({ id: crypto.randomUUID(), role: 'user', text: prompt });
    let blocks: readonly TranscriptBlock[] = [];
    const source = iterate(events);
    for (;;) {
      const next = await Promise.race([source.next(), replaced]);
      // A source's result is an object, so undefined means that a newer prompt won. Returning here
      // skips the reply, and the ended turn leaves just its prompt.
      if (!next) return;
      if (next.done) break;
      const event = next.value as RecordedEvent;
      if (event.type === 'result') this.tokenStats = addTokenStats(this.tokenStats, usageToStats(event.usage ?? {}));
      blocks = withEvent(blocks, event);
      yield event;
    }
    const text = finalTextOf(blocks);
    this.messages.push({ id: crypto.randomUUID(), role: 'assistant', text, blocks, tools: [], status: 'done' });
  }

  waitForAnswers(questionId: string): Promise<AgentAnswers> {
    return new Promise(resolve => this.#openQuestions.set(questionId, resolve));
  }

  /** False if the running turn isn't waiting for this question. */
  answer(questionId: string, answers: AgentAnswers): boolean {
    // The first answer removes the question, so a second one for the same id resolves nothing and
    // returns false.
    this.#openQuestions.get(questionId)?.(answers);
    return this.#openQuestions.delete(questionId);
  }
}

/**
 * Gives the source a `next()` that can be raced, since `yield*` takes any iterable here, async or
 * not.
 */
async function* iterate(events: TurnEvents): AsyncGenerator<unknown> {
  yield* events;
}

/**
 * Returns the blocks as they are after the event. The events are cast, not checked, so types
 * beyond `RecordedEvent` can arrive too; like `result`, they leave the blocks unchanged.
 */
function withEvent(blocks: readonly TranscriptBlock[], event: RecordedEvent): readonly TranscriptBlock[] {
  switch (event.type) {
    case 'assistant-text':
      return appendTextBlock(blocks, event.text);
    case 'thinking':
      return appendThinkingBlock(blocks, event.text);
    case 'tool-use':
      return appendToolBlock(blocks, event);
    case 'tool-result':
      return setLastToolResult(blocks, event.content, event.is_error ?? false);
    case 'ask-user-question':
      return appendQuestionBlock(blocks, event);
    case 'question-answered':
      return answerQuestionBlock(blocks, event.questionId, event.answers);
    default:
      return blocks;
  }
}
