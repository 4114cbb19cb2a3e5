import { type RefObject, useEffect, useEffectEvent } from 'react';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { useRuntimeStore, useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import { isWithin, readPath } from '#platform/runtime/state/paths.ts';
import type { RendererTools } from './component-props.ts';

interface BoundNode {
  /** The path of the node's value in the session state. Without it the value is undefined. */
  readonly bindTo?: string | undefined;
  readonly onChange?: ActionList | undefined;
}

export interface BoundProps extends Pick<RendererTools, 'evalCtx' | 'dispatch'> {
  readonly node: BoundNode;
}

export interface Binding {
  readonly value: unknown;
  /** Writes the state before running `onChange`, so that its actions see the new value. Returns their run. */
  write(value: unknown): Promise<void> | undefined;
}

/** Two-way binding between a node and its `bindTo` path. */
export function useBinding({ node: { bindTo, onChange }, evalCtx, dispatch }: BoundProps): Binding {
  const store = useRuntimeStoreApi();
  const value = useRuntimeStore(({ state }) => (bindTo === undefined ? undefined : readPath(state, bindTo)));
  return {
    value,
    write(value) {
      if (bindTo !== undefined) store.getState().setState(bindTo, value);
      return onChange && dispatch(onChange, { ...evalCtx, this: { value } }, { origin: 'field' });
    },
  };
}

/**
 * Calls back after each write of a node's value or of a record around it. The value may stay the same, as when another
 * record that has none is opened. While the user is typing in the field, such a write comes from the app's own actions.
 */
export function useWritten(
  { bindTo }: BoundNode,
  field: RefObject<HTMLInputElement | null>,
  onWritten: (field: HTMLInputElement) => void,
): void {
  const store = useRuntimeStoreApi();
  const written = useEffectEvent(() => {
    if (field.current && field.current !== document.activeElement) onWritten(field.current);
  });
  useEffect(
    () =>
      store.subscribe(({ lastWrite }, before) => {
        if (lastWrite !== before.lastWrite && bindTo && isWithin(bindTo, lastWrite.path)) written();
      }),
    [store, bindTo],
  );
}
