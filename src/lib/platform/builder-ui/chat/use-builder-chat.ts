import { useCallback, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { useTranslations } from 'use-intl';
import { BuilderChat, type BuilderChatOptions, type BuilderChatState } from './turn/builder-chat.ts';
import { pageEnvironment } from './turn/chat-environment.ts';

export type UseBuilderChatOptions = Omit<BuilderChatOptions, 'translate'>;

/** Keeps one `BuilderChat` for the life of the component. Key the component by session. */
export function useBuilderChat(options: UseBuilderChatOptions): readonly [BuilderChatState, BuilderChat] {
  const current = { ...options, translate: useTranslations('builder') };
  const latest = useRef(current);
  useLayoutEffect(() => {
    latest.current = current;
  });
  const [chat] = useState(() => new BuilderChat(() => latest.current, pageEnvironment));
  const subscribe = useCallback((onChange: () => void) => subscribeByFrame(chat, onChange), [chat]);
  const state = useSyncExternalStore(subscribe, chat.getState);
  useEffect(() => {
    chat.open();
    return () => chat.close();
  }, [chat]);
  return [state, chat];
}

/** Events arrive much faster than frames, so changes are coalesced into one render per frame. */
function subscribeByFrame(chat: BuilderChat, onChange: () => void): () => void {
  let frame: number | undefined;
  const unsubscribe = chat.subscribe(() => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      onChange();
    });
  });
  return () => {
    unsubscribe();
    if (frame !== undefined) cancelAnimationFrame(frame);
  };
}
