import { expect, test } from 'vitest';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import { createRuntimeStore, type RuntimeStore } from '#platform/runtime/state/store.ts';
import { runMountActions } from './run-mount-actions.ts';

const create: ActionList = [{ type: 'navigate', to: 'create' }];
const mount: ActionList = [{ type: 'navigate', to: 'mount' }];

interface Shown {
  readonly failing?: ActionList;
  readonly sessionOnCreate?: ActionList | undefined;
  readonly isPreview?: boolean;
}

const newSession = () => createRuntimeStore({ state: { __onCreateRan: false } });

/** Mounts a page. Returns the actions that ran, each with the onCreate flag at that time. */
async function show(store: RuntimeStore, page: string, { failing, ...given }: Shown = {}) {
  const ran: unknown[] = [];
  await runMountActions(store, page, {
    sessionOnCreate: create,
    isPreview: false,
    onMount: mount,
    ...given,
    async dispatch(actions) {
      ran.push([actions, store.getState().state.__onCreateRan]);
      if (actions === failing) throw new Error('failed');
    },
  });
  return ran;
}

test('a failed onCreate is not retried, and skips the onMount of that page', async () => {
  const store = newSession();
  expect(await show(store, 'a', { failing: create })).toEqual([[create, true]]);
  expect(await show(store, 'a')).toEqual([]);
  expect(await show(store, 'b')).toEqual([[mount, true]]);
});

test('an update that adds onCreate runs it in new sessions only, but also in the Builder’s preview', async () => {
  const earlier = { sessionOnCreate: undefined };
  const opened = newSession();
  await show(opened, 'a', earlier);
  expect(await show(opened, 'b')).toEqual([[mount, true]]);
  // Older hosts didn't write the flag.
  expect(await show(createRuntimeStore(), 'a')).toEqual([[mount, undefined]]);

  const preview = createRuntimeStore();
  await show(preview, 'a', { ...earlier, isPreview: true });
  const ran = [
    [create, true],
    [mount, true],
  ];
  expect(await show(preview, 'b', { isPreview: true })).toEqual(ran);
  expect(await show(preview, 'c', { isPreview: true })).toEqual([[mount, true]]);
});

test('static previews run nothing', async () => {
  const store = newSession();
  store.getState().markMounted();
  expect(await show(store, 'a')).toEqual([]);
});
