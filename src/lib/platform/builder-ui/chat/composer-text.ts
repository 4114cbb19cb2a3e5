import { useEffect, useState } from 'react';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import { keepValue, keptValue } from '#platform/ui-kit/kept-values.ts';
import { keepUnsentPrompt, takeUnsentPrompt } from '#platform/ui-kit/unsent-prompt.ts';
import type { BuilderChat } from './turn/builder-chat.ts';
import { promptsOf } from './turn/chat-items.ts';

const keyOf = (appId: string) => `builder text ${appId}`;

export const useComposerText = (appId: string) => useKeptState(keyOf(appId), '');

/**
 * Keeps each prompt until the service is known to have it. The next chat of the same app then has it in its composer,
 * unless `isAutoStarting` or its history shows that it arrived. Must run before the composer is rendered.
 */
export function useUnsentPrompt(appId: string, chat: BuilderChat, isAutoStarting: boolean): void {
  useState(() => isAutoStarting || restorePrompt(appId, chat));
  useEffect(
    () =>
      chat.subscribe(({ unconfirmedPrompt }, before) => {
        if (unconfirmedPrompt !== before.unconfirmedPrompt) keepUnsentPrompt(appId, unconfirmedPrompt);
      }),
    [appId, chat],
  );
}

function restorePrompt(appId: string, chat: BuilderChat): void {
  const prompt = takeUnsentPrompt(appId);
  if (prompt === '' || promptsOf(chat.getState().items).at(-1) === prompt) return;
  const typed = keptValue(keyOf(appId), '');
  keepValue(keyOf(appId), typed === '' ? prompt : `${prompt}\n\n${typed}`);
}
