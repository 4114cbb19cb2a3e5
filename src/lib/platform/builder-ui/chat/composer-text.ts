// What the user has typed for the Builder outlives the chat. So does a prompt that the service may not have got: the
// next chat of the same app has it in its composer, unless its history shows that it arrived.
import { useEffect, useState } from 'react';
import { keepValue, keptValue, useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import type { BuilderChat } from './turn/builder-chat.ts';
import { trailingRepeats } from './turn/chat-items.ts';

const textKey = (appId: string) => `builder text ${appId}`;
const promptKey = (appId: string) => `builder prompt ${appId}`;

export const useComposerText = (appId: string): [text: string, setText: (text: string) => void] =>
  useKeptState(textKey(appId), '');

/** Must run before the composer is rendered. */
export function useUnconfirmedPrompt(appId: string, chat: BuilderChat): void {
  useState(() => restorePrompt(appId, chat));
  useEffect(() => () => keepValue(promptKey(appId), chat.unconfirmedPrompt), [appId, chat]);
}

function restorePrompt(appId: string, chat: BuilderChat): void {
  const prompt = keptValue<string | undefined>(promptKey(appId), undefined);
  if (prompt === undefined || trailingRepeats(chat.getState().items, prompt) > 0) return;
  const typed = keptValue(textKey(appId), '');
  keepValue(textKey(appId), typed === '' ? prompt : `${prompt}\n\n${typed}`);
}
