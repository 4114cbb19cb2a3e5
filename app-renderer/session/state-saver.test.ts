import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import { startStateSaver } from './state-saver.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** Starts a saver that records saves as [seconds, value, keepalive]. */
function startRecording() {
  const start = performance.now();
  const store = createRuntimeStore();
  const saves: unknown[][] = [];
  const saver = startStateSaver(store, async ({ n }, { keepalive }) => {
    saves.push([(performance.now() - start) / 1000, n, keepalive]);
  });
  const writeAt = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000 - (performance.now() - start));
    store.getState().setState('n', seconds);
  };
  return { store, saver, saves, writeAt };
}

test('a burst of changes is saved once, when it is over', () => {
  const { saves, writeAt } = startRecording();
  for (const seconds of [0, 1, 1.5]) writeAt(seconds);
  vi.advanceTimersByTime(60_000);
  expect(saves).toEqual([[3.5, 1.5, false]]);
});

test('changes that never stop are saved every ten seconds', () => {
  const { saves, writeAt } = startRecording();
  for (let seconds = 0; seconds <= 30; seconds += 0.5) writeAt(seconds);
  vi.advanceTimersByTime(60_000);
  expect(saves).toEqual([
    [10, 9.5, false],
    [20, 19.5, false],
    [30, 29.5, false],
    [32, 30, false],
  ]);
});

test('flush and stop save only pending changes, with keepalive', () => {
  const { store, saver, saves, writeAt } = startRecording();
  saver.flush();
  writeAt(1);
  saver.flush();
  saver.flush();
  writeAt(2);
  saver.stop();
  store.getState().setState('n', 3);
  vi.advanceTimersByTime(60_000);
  expect(saves).toEqual([
    [1, 1, true],
    [2, 2, true],
  ]);
});

test('a toast triggers no save, and a failed save does not block the next one', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const store = createRuntimeStore();
  const save = vi.fn().mockRejectedValueOnce(new Error('full')).mockResolvedValue(undefined);
  startStateSaver(store, save);
  store.getState().pushToast('Hi');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(save).not.toHaveBeenCalled();
  for (const n of [1, 2]) {
    store.getState().setState('n', n);
    await vi.advanceTimersByTimeAsync(2000);
  }
  expect(save.mock.calls.map(([state]) => state)).toEqual([{ n: 1 }, { n: 2 }]);
  expect(log.mock.calls).toEqual([['[kivo] state save failed:', new Error('full')]]);
  log.mockRestore();
});
