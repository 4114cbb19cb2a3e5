/*
 * Tests how overlapping ticks are handled, using runs that stay pending until the test rejects
 * them. The number of runs started is the only thing measured.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type Concurrency, TickRunner } from './tick-runner.ts';

/** Fires three ticks while the first one's actions are still running. */
function fireThree(concurrency: Concurrency) {
  const runner = new TickRunner();
  const runs: PromiseWithResolvers<void>[] = [];
  const fire = () =>
    runner.fire(concurrency, () => {
      const run = Promise.withResolvers<void>();
      runs.push(run);
      return run.promise;
    });
  for (let tick = 0; tick < 3; tick++) fire();
  const failLatest = async () => {
    // Rejecting a run that has already failed does nothing, so extra failures don't change the
    // count.
    runs.at(-1)?.reject(new Error('failed'));
    // Lets the promise callbacks finish, since they are what starts a queued run.
    await setImmediate();
  };
  return { runner, runs, fire, failLatest };
}

test.each([
  ['parallel', [3, 3, 3, 3, 4]],
  ['serial-drop', [1, 1, 1, 1, 2]],
  ['serial-queue', [1, 2, 3, 3, 4]],
] as const)('%s: runs started at once, after each of three failures, and after another tick', async (mode, started) => {
  const { runs, fire, failLatest } = fireThree(mode);
  // For `serial-queue`: one run at once, two more as failures release the queue, none on the third
  // failure, then a fourth from the new tick.
  const counts = [runs.length];
  for (const step of [failLatest, failLatest, failLatest, fire]) {
    await step();
    counts.push(runs.length);
  }
  expect(counts).toEqual(started);
});

test('dropped ticks are not replayed', async () => {
  const { runner, runs, failLatest } = fireThree('serial-queue');
  runner.dropQueued();
  await failLatest();
  expect(runs).toHaveLength(1);
});
