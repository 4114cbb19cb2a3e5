/*
 * Registers a periodic tick with the scheduler while mounted and passes each firing through a
 * `TickRunner`, which applies the concurrency mode.
 */
import { useEffect, useEffectEvent, useId, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { useScheduler } from '#platform/runtime/react/runtime-hooks.ts';
import { TickRunner } from './tick-runner.ts';

export function TickComponent({ node, dispatch }: ComponentRendererProps<'Tick'>): null {
  const instanceId = useId();
  const { id = instanceId, intervalMs, concurrency = 'serial-drop' } = node;
  const scheduler = useScheduler();
  // One runner for the component's lifetime, so a run still in progress counts as busy even after
  // the tick is registered again.
  const [runner] = useState(() => new TickRunner());
  const currentActions = useEffectEvent(() => node.actions);
  const run = useEffectEvent((actions: ActionList) => dispatch(actions, undefined, { origin: 'tick' }));
  useEffect(() => {
    const actions = currentActions();
    const fire = () => runner.fire(concurrency, () => run(actions));
    const unregister = scheduler.registerTick({ id, intervalMs, fire });
    return () => {
      unregister();
      // Otherwise a run that ends after the cleanup would still start the queued ones.
      runner.dropQueued();
    };
  }, [scheduler, runner, id, intervalMs, concurrency]);
  return null;
}
