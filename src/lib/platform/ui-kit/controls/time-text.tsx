import { type ReactNode, useEffect, useState } from 'react';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '#base/durations.ts';
import { useUiLocale } from '#i18n/use-ui-locale.ts';

interface TimeTextProps {
  /** An ISO 8601 string or epoch milliseconds. */
  readonly value: string | number;
  readonly kind?: 'date' | 'time' | 'datetime' | 'relative' | undefined;
  readonly className?: string | undefined;
}

/** A formatted timestamp. Relative times are measured from when the component mounted. */
export function TimeText({ value, kind = 'datetime', className }: TimeTextProps): ReactNode {
  const locale = useUiLocale();
  const [shownAt, setShownAt] = useState<number>();
  useEffect(() => setShownAt(Date.now()), []);
  const date = new Date(value);
  const valid = !Number.isNaN(date.getTime());
  return (
    <time className={className} dateTime={valid ? date.toISOString() : undefined}>
      {valid && shownAt !== undefined && FORMATS[kind](date, shownAt, locale)}
    </time>
  );
}

const FORMATS: Readonly<Record<'date' | 'time' | 'datetime' | 'relative', typeof formatRelativeTime>> = {
  date: date => date.toLocaleDateString(),
  time: date => date.toLocaleTimeString(),
  datetime: date => date.toLocaleString(),
  relative: formatRelativeTime,
};

/** The distance from now in whole minutes or hours, or the date if it is a day or more away. */
export function formatRelativeTime(date: Date, now: number, locale: string): string {
  const distance = date.getTime() - now;
  const size = Math.abs(distance);
  if (size >= DAY_MS) return date.toLocaleDateString();
  const relative = new Intl.RelativeTimeFormat(locale, { style: 'narrow', numeric: 'auto' });
  if (size < MINUTE_MS) return relative.format(0, 'second');
  const [unit, unitMs] = size < HOUR_MS ? (['minute', MINUTE_MS] as const) : (['hour', HOUR_MS] as const);
  return relative.format(Math.trunc(distance / unitMs), unit);
}
