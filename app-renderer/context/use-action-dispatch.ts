import { useCallback, useMemo } from 'react';
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { dispatch } from '#platform/runtime/actions/dispatcher.ts';
import { useActionDeps, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { isWithin, pathsIn } from '#platform/runtime/state/paths.ts';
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
      const unloaded = unloadedCollections(actions, renderContext());
      const run = unloaded.length > 0 ? deps.qm.prewarmCollections(unloaded).then(start) : start();
      run.catch(error => console.error('[kivo] actions failed:', error));
      return run;
    },
    [deps, readOnly, renderContext],
  );
}

/**
 * The collections that actions read, but that the page hasn't loaded, since it shows nothing of them. They would read as
 * empty, so that a button numbers each new invoice 1.
 */
function unloadedCollections(actions: ActionList | undefined, { collection }: EvalContext): readonly string[] {
  if (!actions || !(collection instanceof AccessorRecord)) return [];
  const { names, peek, errorOf } = collection;
  const unloaded = Array.from(names).filter(name => peek?.(name) === undefined && errorOf?.(name) === undefined);
  const paths = unloaded.length > 0 ? pathsIn(JSON.stringify(actions)) : [];
  return unloaded.filter(name => paths.some(path => isWithin(path, `collection.${name}`)));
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
