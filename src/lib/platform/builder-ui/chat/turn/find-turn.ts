import type { UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import type { BuilderTurnState } from '#rarezaz/shared/builder.ts';
import { type BuilderChatItem, itemsSince, promptsOf, readChatHistory } from './chat-items.ts';

/** What the service knows of a turn. */
export type FoundTurn =
  /** Until the prompt is recorded, the running turn may be another device's. */
  | { readonly kind: 'live'; readonly isRecorded: boolean }
  /** The service never got the prompt, or has lost the turn, as after a restart. */
  | { readonly kind: 'absent' }
  | ReconciledTurn;

/** The stream was lost, but the service has finished the turn. */
export interface ReconciledTurn {
  readonly kind: 'reconciled';
  /** The history from the turn's prompt on; all of it if the prompt is unknown. */
  readonly items: readonly BuilderChatItem[];
  /** How many prompts the whole history has. */
  readonly recordedPrompts: number;
  /** Another device has started a turn since. */
  readonly isNextLive: boolean;
}

/** Without `prompt`, whichever turn came last counts. */
export function findTurn({ live, messages }: BuilderTurnState, prompt: UnsentPrompt | undefined): FoundTurn {
  const history = readChatHistory(messages);
  const ended = { kind: 'reconciled', recordedPrompts: promptsOf(history).length, isNextLive: false } as const;
  if (!prompt) return live ? { kind: 'live', isRecorded: true } : { ...ended, items: history };

  const since = itemsSince(history, prompt);
  const index = since.findLastIndex(item => item.role === 'user' && item.text === prompt.text);
  // The service records a prompt only once its agent runs, which can be long after the turn's start.
  if (index < 0) return live ? { kind: 'live', isRecorded: false } : { kind: 'absent' };
  const items = since.slice(index);
  if (promptsOf(items).length > 1) return { ...ended, items, isNextLive: live };
  if (live) return { kind: 'live', isRecorded: true };
  return items.length > 1 ? { ...ended, items } : { kind: 'absent' };
}
