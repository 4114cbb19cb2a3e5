import { expect, test } from 'vitest';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import { runMountActions } from './run-mount-actions.ts';

const create: ActionList = [{ type: 'navigate', to: 'create' }];
const mount: ActionList = [{ type: 'navigate', to: 'mount' }];

/** Shows a page and tells which actions ran, and whether the session counted as started by then. */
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

test('a session that fails to start does not start again, and its page does not mount', async () => {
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
