import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { useRuntimeStore, useRuntimeStoreApi } from '#platform/runtime/react/runtime-hooks.ts';
import { readPath } from '#platform/runtime/state/paths.ts';
import type { RendererTools } from './component-props.ts';

interface BoundNode {
  /** Where the node keeps its value in the session state. Without it the node has none. */
  readonly bindTo?: string | undefined;
  readonly onChange?: ActionList | undefined;
}

export interface BoundProps extends Pick<RendererTools, 'evalCtx' | 'dispatch'> {
  readonly node: BoundNode;
}

export interface Binding {
  readonly value: unknown;
  /** Writes first and runs `onChange` second, so that its actions find the new value in the state. */
  write(value: unknown): void;
}

/** Binds a node to its place in the session state. */
export function useBinding({ node: { bindTo, onChange }, evalCtx, dispatch }: BoundProps): Binding {
  const store = useRuntimeStoreApi();
  const value = useRuntimeStore(({ state }) => (bindTo === undefined ? undefined : readPath(state, bindTo)));
  return {
    value,
    write(value) {
      if (bindTo !== undefined) store.getState().setState(bindTo, value);
      if (onChange) dispatch(onChange, { ...evalCtx, this: { value } });
    },
  };
}
