// The events of a Builder turn, and the pure reducer that applies them.
import { z } from 'zod';
import { lenient } from '#base/tolerant-schema.ts';
import {
  answerQuestionBlock,
  appendQuestionBlock,
  appendTextBlock,
  appendThinkingBlock,
  appendToolBlock,
  setLastToolResult,
  type TranscriptBlock,
} from '#platform/agent/transcript-blocks.ts';
import { AnswersSchema, QuestionsSchema } from '#platform/agent/transcript-schema.ts';
import type { TokenStats } from '#rarezaz/shared/builder.ts';
import { type Usage, UsageSchema, usageToStats } from '#rarezaz/shared/token-stats.ts';
import { type AssistantChatItem, pauseCodeOf, streamingItem } from './chat-items.ts';

/** Everything known about one turn from its events so far. */
export interface TurnState {
  readonly message: AssistantChatItem;
  /** Set only while "boot" is the latest event. */
  readonly bootPhase: string | null;
  readonly compacting: boolean;
  /** The running usage, until the "result" event. */
  readonly liveTurn: TokenStats | null;
  /** "unknown", "error", "error_paused", "success", or the subtype of the "result" event. */
  readonly outcome: string;
  /** Null until the "result" event. */
  readonly usage: Usage | null;
  /** The agent has run, so the service has recorded the prompt. */
  readonly isRecorded: boolean;
  /** A "done" or "error" event has arrived. */
  readonly sawTerminal: boolean;
}

export const newTurnState = (message: AssistantChatItem): TurnState => ({
  message,
  bootPhase: null,
  compacting: false,
  liveTurn: null,
  outcome: 'unknown',
  usage: null,
  isRecorded: false,
  sawTerminal: false,
});

/**
 * Builds one variant of the union. The literal `type` is what lets the schema pick the variant and
 * TypeScript narrow the event.
 */
const event = <Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  z.object({ type: z.literal(type), ...fields });

/**
 * A field with a `catch` falls back on its own, so an "error" without a message still ends the
 * turn, with '' as its text, and a "result" without a subtype counts as "success". A bad field
 * without a fallback, such as a missing `text`, fails the whole event, which then becomes
 * "unknown".
 */
const EventSchema = z.discriminatedUnion('type', [
  event('boot', { phase: z.string() }),
  event('compacting', {}),
  event('reattached', {}),
  event('assistant-text', { text: z.string() }),
  event('thinking', { text: z.string() }),
  event('tool-use', { name: z.string(), input: z.unknown().optional() }),
  event('tool-result', { content: z.unknown().optional(), is_error: z.boolean().catch(false) }),
  event('session-renamed', { name: z.string() }),
  event('spec-updated', { spec: z.unknown(), warnings: z.array(z.string()).catch([]) }),
  event('ask-user-question', { questionId: z.string(), questions: QuestionsSchema }),
  event('question-answered', { questionId: z.string(), answers: AnswersSchema }),
  event('error', { message: z.string().catch(''), code: lenient(z.string()) }),
  event('usage', { usage: UsageSchema }),
  event('result', { subtype: z.string().catch('success'), usage: UsageSchema.catch({}) }),
  event('done', {}),
  event('unknown', {}),
]);

export type TurnEvent = z.infer<typeof EventSchema>;

/** Events of other types, and malformed ones, become "unknown". */
export const parseBuilderEvent = (raw: unknown): TurnEvent => EventSchema.safeParse(raw).data ?? { type: 'unknown' };

/**
 * Returns only the fields that change; `applyBuilderEvent` merges them into a new state. Reducers
 * must not mutate the turn they are given.
 */
type Reducer<Event> = (turn: TurnState, event: Event) => Partial<TurnState>;

/**
 * Leaves `isRecorded` as it was. Used alone for events that fill in an existing block, a tool's
 * result or a question's answers.
 */
const withBlocks = ({ message }: TurnState, blocks: readonly TranscriptBlock[]) => ({
  message: { ...message, blocks },
});
/**
 * For events that append a block's content: output from the agent is the proof that it has run.
 */
const withContent = (turn: TurnState, blocks: readonly TranscriptBlock[]) => ({
  ...withBlocks(turn, blocks),
  isRecorded: true,
});
const noChange = () => ({});

/**
 * The mapped type demands one reducer for each event type, so a variant added to the schema
 * without an entry here fails to compile.
 */
const REDUCERS: { readonly [Event in TurnEvent as Event['type']]: Reducer<Event> } = {
  // Hands `compacting` on, because `applyBuilderEvent` would otherwise reset it: a "boot" during
  // compaction shows its phase without ending the compaction.
  boot: ({ compacting }, { phase }) => ({ bootPhase: phase, compacting }),
  compacting: () => ({ compacting: true }),
  // Empties the message but keeps its id, so events that follow rebuild the reply instead of
  // doubling it.
  reattached: ({ message }) => ({ message: streamingItem(message.id) }),
  'assistant-text': (turn, { text }) => withContent(turn, appendTextBlock(turn.message.blocks, text)),
  thinking: (turn, { text }) => withContent(turn, appendThinkingBlock(turn.message.blocks, text)),
  'tool-use': (turn, call) => withContent(turn, appendToolBlock(turn.message.blocks, call)),
  'tool-result': (turn, { content, is_error }) =>
    withBlocks(turn, setLastToolResult(turn.message.blocks, content, is_error)),
  'session-renamed': noChange,
  'spec-updated': noChange,
  'ask-user-question': (turn, question) => withContent(turn, appendQuestionBlock(turn.message.blocks, question)),
  'question-answered': (turn, { questionId, answers }) =>
    withBlocks(turn, answerQuestionBlock(turn.message.blocks, questionId, answers)),
  // A code of "wall_clock" gives that `stopReason` and the outcome "error_paused". With an
  // unlisted or missing code the outcome is "error", and spreading undefined adds no `stopReason`.
  error({ message }, { message: errorMessage, code }) {
    const stopReason = pauseCodeOf(code);
    return {
      message: { ...message, status: 'error', errorMessage, ...(stopReason && { stopReason }) },
      outcome: stopReason ? 'error_paused' : 'error',
      sawTerminal: true,
    };
  },
  // Replaces the running figures with those of this event; nothing is added up here.
  usage: (_, { usage }) => ({ liveTurn: usageToStats(usage) }),
  // An outcome set by an earlier "error" wins over the subtype. The turn isn't over yet:
  // `sawTerminal` and the message's status wait for "done".
  result: ({ message, outcome }, { subtype, usage }) => ({
    message: subtype === 'error_max_turns' ? { ...message, stopReason: 'max_turns' } : message,
    outcome: outcome === 'unknown' ? subtype : outcome,
    usage,
    liveTurn: null,
  }),
  // A "done" after an "error" only closes the stream. The message keeps its pause notice or retry bar.
  done: ({ message }) => ({
    ...(message.status !== 'error' && { message: { ...message, status: 'done' }, isRecorded: true }),
    sawTerminal: true,
  }),
  unknown: noChange,
};

/**
 * Pure: the given turn stays intact, and fields that the event doesn't touch are carried over.
 */
export function applyBuilderEvent(turn: TurnState, event: TurnEvent): TurnState {
  // TypeScript can't link the looked-up reducer to the event's own variant, hence the cast. It
  // holds because both use the same `type`.
  const reduce = REDUCERS[event.type] as Reducer<TurnEvent>;
  // The order matters: the resets come after the old state and before the reducer's fields. So
  // "boot" can set its phase, while the next event, even an "unknown" one, clears it.
  return { ...turn, bootPhase: null, compacting: false, ...reduce(turn, event) };
}
