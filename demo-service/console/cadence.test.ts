import { expect, test } from 'vitest';
import type { ScheduleCadence } from '#platform/dsl/document/schedules.ts';
import { nextRunAfter, shortestIntervalMinutes } from './cadence.ts';

const now = Date.parse('2026-03-14T09:05:00Z');

test.each<[ScheduleCadence, string, number]>([
  [{ kind: 'daily', atMinuteUtc: 546 }, '14T09:06', 1440],
  [{ kind: 'daily', atMinuteUtc: 545 }, '15T09:05', 1440],
  [{ kind: 'daily', atMinutesUtc: [1290, 30, 30] }, '14T21:30', 180],
  [{ kind: 'hourly', atMinuteUtc: 65 }, '14T10:05', 60],
  [{ kind: 'everyNMinutes', everyMinutes: 15 }, '14T09:15', 15],
])('%j next runs at %s, at least %d minutes apart', (cadence, time, interval) => {
  expect(nextRunAfter(cadence, now)).toEqual(new Date(`2026-03-${time}Z`));
  expect(shortestIntervalMinutes(cadence)).toBe(interval);
});
