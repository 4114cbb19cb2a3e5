import type { KeyboardEvent } from 'react';
import { useScheduler } from '#platform/runtime/react/runtime-hooks.ts';
import { type RovingFocusProps, useRovingFocus } from '#platform/ui-kit/hooks/use-roving-focus.ts';

type KeyHandler<Target> = (event: KeyboardEvent<Target>) => void;

/**
 * Returns a function that wraps a control's `onKeyDown` handler, so that it leaves the keys alone that the app binds. A
 * control has the focus since the last click, but the arrow keys may steer a game.
 */
export function useUnboundKeys(): <Target>(onKeyDown: KeyHandler<Target>) => KeyHandler<Target> {
  const scheduler = useScheduler();
  return onKeyDown => event => {
    if (!scheduler.takesKey(event.nativeEvent)) onKeyDown(event);
  };
}

/** `useRovingFocus` for an app's components. */
export function useUnboundRovingFocus<List extends HTMLElement>(entry?: string): RovingFocusProps<List> {
  const roving = useRovingFocus<List>(entry);
  return { ...roving, onKeyDown: useUnboundKeys()(roving.onKeyDown) };
}
