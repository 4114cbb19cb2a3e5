/*
 * Binds a node's key combinations to its actions while the component is mounted, and draws
 * nothing. An effect turns the `keys` record into scheduler registrations, one for each
 * combination and event that has actions, and its cleanup removes them before a changed set is
 * registered.
 */
import { useEffect, useEffectEvent, useId } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { useScheduler } from '#platform/runtime/react/runtime-hooks.ts';
import { KeyComboError, normalizeKeyCombo } from '#platform/runtime/scheduler/key-combo.ts';

const EVENTS = [
  ['keydown', 'onKeyDown'],
  ['keyup', 'onKeyUp'],
] as const;

export function KeyListenerComponent({ node, dispatch }: ComponentRendererProps<'KeyListener'>): null {
  const instanceId = useId();
  const { id = instanceId, keys, ignoreEditable = true, preventDefault = true, allowRepeat = false } = node;
  const scheduler = useScheduler();
  // Calls the latest `dispatch` without making it a dependency, so a new `dispatch` doesn't
  // register the keys again.
  const run = useEffectEvent((actions: ActionList) => dispatch(actions));
  useEffect(() => {
    const registrations = Object.entries(keys).flatMap(([combo, entry]) => {
      const keyCombo = normalizeOrWarn(combo);
      // A bare list is short for `onKeyDown`. It has no options of its own, so the node's options
      // apply to it.
      const binding = Array.isArray(entry) ? { onKeyDown: entry } : entry;
      return EVENTS.flatMap(([event, slot]) => {
        const actions = binding[slot];
        // An invalid combination adds nothing to the flattened list, and the remaining ones are
        // still registered.
        if (!keyCombo || !actions?.length) return [];
        return scheduler.registerKey({
          id: `${id}:${keyCombo}:${event}`,
          keyCombo,
          event,
          ignoreEditable: binding.ignoreEditable ?? ignoreEditable,
          preventDefault: binding.preventDefault ?? preventDefault,
          allowRepeat: binding.allowRepeat ?? allowRepeat,
          fire: () => run(actions),
        });
      });
    });
    return () => {
      for (const unregister of registrations) unregister();
    };
  }, [scheduler, id, keys, ignoreEditable, preventDefault, allowRepeat]);
  return null;
}

function normalizeOrWarn(combo: string): string | undefined {
  try {
    return normalizeKeyCombo(combo);
  } catch (error) {
    // Only a malformed combination is reduced to a warning; other errors go on to the caller.
    if (!(error instanceof KeyComboError)) throw error;
    console.warn(`[kivo] KeyListener: ${error.message}`);
    return undefined;
  }
}
