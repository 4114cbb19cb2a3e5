export const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** A minute of the day as "HH:MM". */
export const formatUtcMinutes = (minutes: number): string =>
  `${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`;

/** A minute of the UTC day as a local time, at today's UTC offset. */
export function localTimeOfUtcMinutes(minutes: number): string {
  const date = new Date();
  date.setUTCHours(0, minutes, 0, 0);
  return date.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
}
