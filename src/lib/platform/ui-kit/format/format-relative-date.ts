/*
 * Turns a timestamp into relative text by picking the first band that its age fits, and falls back
 * to a calendar date when none does.
 */
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#base/durations.ts';

/**
 * Must stay in ascending order, since `find` takes the first match.
 */
const BANDS = [
  { below: HOUR_MS, unit: 'minute', length: MINUTE_MS },
  { below: DAY_MS, unit: 'hour', length: HOUR_MS },
  { below: 7 * DAY_MS, unit: 'day', length: DAY_MS },
] as const;

/** "5 minutes ago", "yesterday", or the date once it is a week old. Empty for a missing or invalid timestamp. */
export function formatRelativeDate(iso: string | null | undefined, locale: string, now = Date.now()): string {
  const date = new Date(iso ?? Number.NaN);
  const age = now - date.getTime();
  if (Number.isNaN(age)) return '';
  const relative = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
  // Future timestamps have a negative age and end here too.
  if (age < MINUTE_MS) return relative.format(0, 'second');
  const band = BANDS.find(({ below }) => age < below);
  // Negative means past: 90 minutes is 1.5 hours, which gives -2.
  if (band) return relative.format(-Math.round(age / band.length), band.unit);
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return date.toLocaleDateString(locale, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) });
}
