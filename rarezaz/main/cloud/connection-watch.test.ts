/*
 * Drives the watcher on a fake clock, one three-second tick for each table entry, and finds the
 * first check after which its signal is aborted. A sleep is a jump of the system time, which fires
 * no timer by itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { watchConnection } from './connection-watch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** One entry for each check: the addresses at that time, and the seconds that the machine slept before it. */
type Checks = readonly (readonly [addresses: string, slept?: number])[];

test.each<[string, Checks, number | undefined]>([
  ['nothing happens', [['a'], ['a'], ['a']], undefined],
  ['the machine slept', [['a'], ['a', 60], ['a'], ['a']], 3],
  ['the network comes back after a sleep', [['', 60], [''], [''], ['a'], ['a']], 5],
  ['the machine moved to another network', [['a'], ['b'], ['b']], 3],
  ['the network is gone', [['a'], [''], [''], ['']], undefined],
])('when %s', (_, checks, expected) => {
  let addresses = 'a';
  const { lost, stop } = watchConnection(() => addresses);
  const noticed = checks.findIndex(([next, slept = 0]) => {
    addresses = next;
    vi.setSystemTime(Date.now() + slept * 1000);
    vi.advanceTimersByTime(3000);
    return lost.aborted;
  });
  // `findIndex` counts from 0 and the table from 1, so 3 means index 2, and undefined means -1:
  // never aborted.
  expect(noticed).toBe(expected === undefined ? -1 : expected - 1);
  stop();
});
