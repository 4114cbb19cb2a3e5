import { MINUTE_MS } from '#base/durations.ts';
import type { ScheduleCadence } from '#platform/dsl/document/schedules.ts';

const MINUTES_PER_DAY = 24 * 60;

/** A cadence fires at each of the offsets within every period, counted in minutes from the Unix epoch. */
function firePoints({ kind, atMinuteUtc = 0, atMinutesUtc, everyMinutes = MINUTES_PER_DAY }: ScheduleCadence) {
  const period = { daily: MINUTES_PER_DAY, hourly: 60, everyNMinutes: everyMinutes }[kind];
  const offsets = new Set((atMinutesUtc ?? [atMinuteUtc]).map(minute => minute % period));
  return { period, offsets: [...offsets].sort((a, b) => a - b) };
}

/** The first time after `now` at which the cadence fires. */
export function nextRunAfter(cadence: ScheduleCadence, now: number): Date {
  const { period, offsets } = firePoints(cadence);
  const minute = Math.floor(now / MINUTE_MS);
  const periodStart = minute - (minute % period);
  const times = offsets.map(offset => periodStart + offset).map(time => (time > minute ? time : time + period));
  return new Date(Math.min(...times) * MINUTE_MS);
}

/** The shortest gap between two runs, which the plan limits. */
export function shortestIntervalMinutes(cadence: ScheduleCadence): number {
  const { period, offsets } = firePoints(cadence);
  const [first = 0] = offsets;
  return Math.min(...offsets.map((offset, index) => (offsets[index + 1] ?? first + period) - offset));
}
