import { useEffect } from 'react';
import type { BuilderSessionRef } from '#platform/builder-ui/builder-transport.ts';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import { keepValue, keptValue } from '#platform/ui-kit/kept-values.ts';
import { keepUnsentPrompt, keptUnsentPrompt, type UnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import type { BuilderChat, BuilderChatOptions } from './turn/builder-chat.ts';
import { itemsSince, promptsOf, readChatHistory } from './turn/chat-items.ts';

type OpenedChat = Pick<BuilderChatOptions, 'appId' | 'sessionId' | 'initialMessages' | 'liveTurnActive'>;

const keyOf = (appId: string) => `builder text ${appId}`;

export const useComposerText = (appId: string) => useKeptState(keyOf(appId), '');

/**
 * Finds out what became of the prompt that this session's last chat may not have delivered. Returns it if the live turn
 * may be its own. If the service never got it, it goes into the composer, which must be rendered later.
 */
export function takeUnsentPrompt(opened: OpenedChat): UnsentPrompt | undefined {
  const { appId, sessionId, initialMessages, liveTurnActive } = opened;
  const prompt = keptUnsentPrompt(appId, sessionId);
  if (!prompt) return undefined;
  const isRecorded = promptsOf(itemsSince(readChatHistory(initialMessages), prompt)).includes(prompt.text);
  if (liveTurnActive && !isRecorded) return prompt;
  keepUnsentPrompt(appId, sessionId, undefined);
  if (isRecorded) return undefined;
  const typed = keptValue(keyOf(appId), '');
  keepValue(keyOf(appId), typed === '' ? prompt.text : `${prompt.text}\n\n${typed}`);
  return undefined;
}

/** Keeps each prompt until the service is known to have it. */
export function useKeptPrompt({ appId, sessionId }: BuilderSessionRef, chat: BuilderChat): void {
  useEffect(
    () =>
      chat.subscribe(({ unconfirmedPrompt }, before) => {
        if (unconfirmedPrompt !== before.unconfirmedPrompt) keepUnsentPrompt(appId, sessionId, unconfirmedPrompt);
      }),
    [appId, sessionId, chat],
  );
}
