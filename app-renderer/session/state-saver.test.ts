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

test('flush repeats a save that is still under way, because it may fail', async () => {
  const { saver, saves, writeAt } = startRecording();
  writeAt(1);
  const saved = saver.save();
  saver.flush();
  saver.flush();
  await saved;
  saver.flush();
  expect(saves).toEqual([
    [1, 1, false],
    [1, 1, true],
  ]);
});

test('a toast triggers no save', async () => {
  const { store, saves } = startRecording();
  store.getState().pushToast('Hi');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saves).toEqual([]);
});

test('a state that could not be saved is saved again until it succeeds', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const store = createRuntimeStore();
  let isFull = true;
  const saves: unknown[][] = [];
  const start = performance.now();
  const save = async ({ n }: Readonly<Record<string, unknown>>) => {
    saves.push([(performance.now() - start) / 1000, n]);
    if (isFull) throw new Error('full');
  };
  const results: unknown[] = [];
  const saver = startStateSaver(store, save, error => results.push(error));
  store.getState().setState('n', 1);
  await vi.advanceTimersByTimeAsync(8000);
  store.getState().setState('n', 2);
  await vi.advanceTimersByTimeAsync(6000);
  isFull = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saves).toEqual([
    [2, 1],
    [7, 1],
    [10, 2],
    [15, 2],
  ]);
  const full = new Error('full');
  expect(results).toEqual([full, full, full, null]);

  isFull = true;
  store.getState().setState('n', 3);
  saver.stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saves).toHaveLength(5);
  log.mockRestore();
});

test('a deleted session is not saved again until its state changes', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const store = createRuntimeStore();
  const save = vi.fn(() => Promise.reject(Object.assign(new Error('Session not found'), { status: 404 })));
  startStateSaver(store, save);
  for (const n of [1, 2]) {
    store.getState().setState('n', n);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(save).toHaveBeenCalledTimes(n);
  }
  log.mockRestore();
});
