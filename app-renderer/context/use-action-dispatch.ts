import { useCallback, useMemo } from 'react';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { dispatch } from '#platform/runtime/actions/dispatcher.ts';
import { useActionDeps, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { pendingChange } from './at-press-end.ts';
import type { ActionDispatch, ActionOptions } from './component-props.ts';

/**
 * Runs actions in the newest context, with `this` and `$` from the given one, which is stale if its node was skipped.
 */
export type RunActions = (
  actions: ActionList | undefined,
  evalCtx: EvalContext,
  options?: ActionOptions,
) => Promise<void>;

/** The function through which all actions of a page run. */
export function useRunActions(): RunActions {
  const deps = useActionDeps();
  const { readOnly, renderContext } = useRuntime();
  return useCallback(
    (actions, { this: item, $: scope }, { origin = 'user' } = {}) => {
      if (readOnly) {
        deps.store.getState().pushToast(deps.t('readOnlyShare'), 'info');
        return Promise.resolve();
      }
      const start = () => {
        const evalCtx = { ...renderContext(), this: item, ...(scope && { $: scope }) };
        return dispatch(actions, { ...deps, evalCtx, origin });
      };
      const run = pendingChange()?.then(start) ?? start();
      run.catch(error => console.error('[kivo] actions failed:', error));
      return run;
    },
    [deps, readOnly, renderContext],
  );
}

/** Runs actions in `evalCtx` unless another context is given. */
export function useActionDispatch(evalCtx: EvalContext): ActionDispatch {
  const runActions = useRunActions();
  return useMemo(() => dispatchIn(evalCtx, runActions), [evalCtx, runActions]);
}

export const dispatchIn =
  (evalCtx: EvalContext, runActions: RunActions): ActionDispatch =>
  (actions, otherCtx = evalCtx, options) =>
    runActions(actions, otherCtx, options);
