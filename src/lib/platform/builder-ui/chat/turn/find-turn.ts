import type { UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import type { BuilderTurnState } from '#rarezaz/shared/builder.ts';
import { type BuilderChatItem, promptsOf, promptsSince, readChatHistory } from './chat-items.ts';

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
  /** The whole history. */
  readonly items: readonly BuilderChatItem[];
  /** Another device has started a turn since. */
  readonly isNextLive: boolean;
}

export interface SoughtTurn {
  /** Undefined if unknown: then whichever turn came last counts. */
  readonly prompt: UnsentPrompt | undefined;
  /** What the chat showed when the turn began. */
  readonly chatItems: readonly BuilderChatItem[];
}

export function findTurn({ live, messages }: BuilderTurnState, { prompt, chatItems }: SoughtTurn): FoundTurn {
  const items = readChatHistory(messages);
  const ended: FoundTurn = { kind: 'reconciled', items, isNextLive: false };
  if (!prompt) return live ? { kind: 'live', isRecorded: true } : ended;

  const since = promptsSince(items, prompt);
  if (since.at(-1) === prompt.text) {
    if (live) return { kind: 'live', isRecorded: true };
    return items.at(-1)?.role === 'assistant' ? ended : { kind: 'absent' };
  }
  if (since.includes(prompt.text)) return { ...ended, isNextLive: live };
  // The service records a prompt only once its agent runs, which can be long after the turn's start. Until then, its
  // history has no prompt that the chat doesn't show.
  const shown = promptsOf(chatItems);
  const mayBeUnrecorded = since.every(text => shown.includes(text));
  return live && mayBeUnrecorded ? { kind: 'live', isRecorded: false } : { kind: 'absent' };
}
