const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

const BANDS = [
  { below: HOUR, unit: 'minute', length: MINUTE },
  { below: DAY, unit: 'hour', length: HOUR },
  { below: 7 * DAY, unit: 'day', length: DAY },
] as const;

/** "5 minutes ago", "yesterday", or the date once it is a week old. Empty for a missing or invalid timestamp. */
export function formatRelativeDate(iso: string | null | undefined, locale: string, now = Date.now()): string {
  const date = new Date(iso ?? Number.NaN);
  const age = now - date.getTime();
  if (Number.isNaN(age)) return '';
  const relative = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
  if (age < MINUTE) return relative.format(0, 'second');
  const band = BANDS.find(({ below }) => age < below);
  if (band) return relative.format(-Math.round(age / band.length), band.unit);
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  return date.toLocaleDateString(locale, { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) });
}
