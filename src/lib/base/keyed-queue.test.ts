/*
 * Tasks that stay pending until the test settles them show which ones the queue has started.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { KeyedQueue } from './keyed-queue.ts';

test('limits concurrency per key, starts tasks in order and survives a failed one', async () => {
  const queue = new KeyedQueue(2);
  const running = new Map<string, PromiseWithResolvers<void>>();
  const results = ['a1', 'a2', 'a3', 'a4', 'b1'].map(name =>
    queue.run(name.charAt(0), () => running.getOrInsert(name, Promise.withResolvers()).promise).catch(() => 'failed'),
  );
  expect([...running.keys()]).toEqual(['a1', 'a2', 'b1']);

  // This frees one slot of key `a`: `a3` takes it, while `a4` still waits behind `a1`.
  running.get('a2')?.reject(new Error());
  await setImmediate();
  expect(await results[1]).toBe('failed');
  expect([...running.keys()]).toEqual(['a1', 'a2', 'b1', 'a3']);
});
