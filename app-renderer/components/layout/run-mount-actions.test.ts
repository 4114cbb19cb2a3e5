import { expect, test } from 'vitest';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import { runMountActions } from './run-mount-actions.ts';

const create: ActionList = [{ type: 'navigate', to: 'create' }];
const mount: ActionList = [{ type: 'navigate', to: 'mount' }];

/** Mounts a page. Returns the actions that ran, each with the onCreate flag at that time. */
async function show(store: ReturnType<typeof createRuntimeStore>, page: string, failing?: ActionList) {
  const ran: unknown[] = [];
  await runMountActions(store, page, {
    sessionOnCreate: create,
    onMount: mount,
    async dispatch(actions) {
      ran.push([actions, store.getState().state.__onCreateRan]);
      if (actions === failing) throw new Error('failed');
    },
  });
  return ran;
}

test('a failed onCreate is not retried, and skips the onMount of that page', async () => {
  const store = createRuntimeStore();
  expect(await show(store, 'a', create)).toEqual([[create, true]]);
  expect(await show(store, 'a')).toEqual([]);
  expect(await show(store, 'b')).toEqual([[mount, true]]);
});

test('previews run nothing', async () => {
  const store = createRuntimeStore();
  store.getState().markMounted();
  expect(await show(store, 'a')).toEqual([]);
});
