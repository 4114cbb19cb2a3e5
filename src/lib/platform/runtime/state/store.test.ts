/*
 * Checks the store's actions through `getState`, and the path writers by themselves. Path writes
 * must leave the old state as it was and share the parts they do not touch, which `toBe` compares
 * by identity. The later tests cover the order in which listeners hear changes, toasts, agent
 * notes, running actions and the clock value.
 */
import { expect, test, vi } from 'vitest';
import type { Action } from '#platform/dsl/primitives/actions.ts';
import { setPathImmutable, setPathMutable } from './paths.ts';
import { createRuntimeStore } from './store.ts';

// A primitive in the way is replaced by an object. An array takes only index segments, so
// `items.length` writes nothing. The empty segment in `a..b` is a real key here, while the writer
// for chain scopes drops it.
test.each([
  [{}, 'a.b.c', { a: { b: { c: 1 } } }],
  [{ a: 5 }, 'a.b.c', { a: { b: { c: 1 } } }],
  [{ items: ['a', 'b', 'c'] }, 'items.1', { items: ['a', 1, 'c'] }],
  [{ items: [{ n: 0 }] }, 'items.0.n', { items: [{ n: 1 }] }],
  [{ items: ['a'] }, 'items.length', { items: ['a'] }],
  [{}, 'a..b', { a: { '': { b: 1 } } }],
  [{}, 'toString.x', { toString: { x: 1 } }],
])('writing to %j at %s', (state, path, expected) => {
  const before = structuredClone(state);
  expect(setPathImmutable(state, path, 1)).toEqual(expected);
  expect(state).toEqual(before);
});

test('a write copies only the objects along its path', () => {
  const state = { rows: [{ id: 1 }, { id: 2 }], filter: { text: '' } };
  const store = createRuntimeStore({ state });
  const { queryData } = store.getState();
  store.getState().setState('rows.1.id', 3);
  const after = store.getState();
  expect(after.state).toEqual({ rows: [{ id: 1 }, { id: 3 }], filter: { text: '' } });
  expect((after.state as typeof state).rows[0]).toBe(state.rows[0]);
  expect(after.state.filter).toBe(state.filter);
  expect(after.queryData).toBe(queryData);
  // A forbidden segment makes the writer return the same root, so even the state's identity stays.
  for (const path of ['x.__proto__.y', 'constructor', 'a.prototype']) {
    after.setState(path, 1);
    expect(store.getState().state).toBe(after.state);
  }
  expect(({} as { y?: number }).y).toBeUndefined();
});

test('a write to the chain scope never mutates the state', () => {
  const user = { name: 'Ann' };
  const scope: Record<string, unknown> = { user, list: ['a'] };
  setPathMutable(scope, 'user.name', 'Bob');
  setPathMutable(scope, 'list.0', 'b');
  setPathMutable(scope, '', 1);
  setPathMutable(scope, '__proto__.x', 1);
  // Unlike a state write, this one does not copy the array: it puts a new object in its place,
  // which holds only index 0.
  expect(scope).toEqual({ user: { name: 'Bob' }, list: { 0: 'b' } });
  expect(user).toEqual({ name: 'Ann' });
});

test('every listener gets every change in order, even when a listener writes', () => {
  const store = createRuntimeStore({ state: { n: 0 } });
  const received: unknown[] = [];
  // Subscribed first, so its write of 2 comes while the second listener still waits for the change
  // to 1. Nested notification would give that listener [1, 2] before [0, 1].
  const stop = store.subscribe(({ state }) => {
    if (state.n === 1) store.getState().setState('n', 2);
  });
  store.subscribe((now, before) => received.push([before.state.n, now.state.n]));
  store.getState().setState('n', 1);
  stop();
  store.getState().setState('n', 3);
  expect(received).toEqual([
    [0, 1],
    [1, 2],
    [2, 3],
  ]);
});

test('repeats of a visible toast are counted', () => {
  const store = createRuntimeStore();
  const { pushToast, dismissToast } = store.getState();
  const shown = () => store.getState().toasts.map(({ message, variant, count }) => [message, variant, count]);
  pushToast('Saved');
  pushToast('Saved', 'success');
  pushToast('Saved');
  expect(shown()).toEqual([
    ['Saved', 'info', 2],
    ['Saved', 'success', 1],
  ]);
  dismissToast(store.getState().toasts[0]?.id ?? '');
  // The info toast was dismissed, so this one starts again at 1 and goes to the end.
  pushToast('Saved');
  expect(shown()).toEqual([
    ['Saved', 'success', 1],
    ['Saved', 'info', 1],
  ]);
});

test('only the latest agent progress notes are kept', () => {
  const store = createRuntimeStore();
  for (let n = 1; n <= 10; n++) store.getState().pushAgentProgress({ agentName: 'main', status: `${n}` });
  expect(
    store
      .getState()
      .agentProgress.map(({ status }) => status)
      .join(),
  ).toBe('3,4,5,6,7,8,9,10');
});

test('running actions are compared by identity', () => {
  const { tryBeginAction, endAction } = createRuntimeStore().getState();
  const action: Action = { type: 'query.refresh' };
  // The copy has the same content but is another object, so it may begin while the first still
  // runs.
  expect([tryBeginAction(action), tryBeginAction(action), tryBeginAction({ ...action })]).toEqual([true, false, true]);
  endAction(action);
  expect(tryBeginAction(action)).toBe(true);
});

test('now changes only on a heartbeat', () => {
  vi.useFakeTimers({ now: 5000 });
  const store = createRuntimeStore();
  vi.advanceTimersByTime(900);
  // The store took 5000 when it was created; the 900 ms since then show up only after the tick.
  expect(store.getState()).toMatchObject({ heartbeat: 0, now: 5000 });
  store.getState().tickHeartbeat();
  expect(store.getState()).toMatchObject({ heartbeat: 1, now: 5900 });
  vi.useRealTimers();
});
