import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SessionNamer } from './session-namer.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('naming times out after one second, and is skipped while an attempt is pending', async () => {
  const namer = new SessionNamer();
  const { promise, resolve } = Promise.withResolvers<string | null>();
  const first = namer.name('a', () => promise);
  const unasked = vi.fn();
  expect(await namer.name('a', unasked)).toBeNull();
  expect(await namer.name('b', async () => 'Other')).toBe('Other');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toBeNull();
  resolve(null);
  await vi.advanceTimersByTimeAsync(59_999);
  expect(await namer.name('a', unasked)).toBeNull();
  expect(unasked).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(await namer.name('a', async () => 'Late')).toBe('Late');
  expect(vi.getTimerCount()).toBe(0);
});
