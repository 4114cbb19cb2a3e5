// Labels that show a state by their colour.
import type { ReactNode } from 'react';
import { mergeClassNames } from '../merge-class-names.ts';

/**
 * `StatusDot` uses both classes of a tone, `StatusText` only `text`.
 */
const STATUS_TONES = {
  neutral: { text: 'text-shell-muted', dot: 'bg-shell-faint' },
  ok: { text: 'text-shell-ok', dot: 'bg-shell-ok' },
  warn: { text: 'text-shell-warn', dot: 'bg-shell-warn' },
  danger: { text: 'text-shell-danger', dot: 'bg-shell-danger' },
  accent: { text: 'text-shell-accent-text', dot: 'bg-shell-accent' },
};

/**
 * Accent is the one tone that also sets a border and a background. `Pill` passes the tone after
 * its own defaults for these, and the caller's `className` last.
 */
const PILL_TONES = {
  neutral: 'text-shell-muted',
  success: 'text-shell-ok',
  warning: 'text-shell-warn',
  danger: 'text-shell-danger',
  accent: 'border-shell-accent-line bg-shell-accent-soft text-shell-accent-text',
};

/**
 * The two types are not interchangeable: `ok` and `warn` exist only for statuses, `success` and
 * `warning` only for pills.
 */
export type StatusTone = keyof typeof STATUS_TONES;
export type PillTone = keyof typeof PILL_TONES;

interface LabelProps<Tone> {
  readonly tone?: Tone | undefined;
  readonly children: ReactNode;
  readonly className?: string | undefined;
  /** Tooltip. */
  readonly title?: string | undefined;
}

export interface StatusDotProps extends LabelProps<StatusTone> {
  /** Diameter in pixels. */
  readonly size?: 5 | 6;
  /** For work in progress. */
  readonly pulsing?: boolean;
}

/**
 * The dot is hidden from screen readers, so the children have to express the state in words. The
 * size is an inline style in pixels, and the pulse runs only for users who haven't asked for
 * reduced motion.
 */
export function StatusDot(props: StatusDotProps): ReactNode {
  const { tone = 'neutral', size = 5, pulsing = false, children, className, title } = props;
  const { text, dot } = STATUS_TONES[tone];
  return (
    <span title={title} className={mergeClassNames('inline-flex items-center gap-1.5 text-[11.5px]', text, className)}>
      <span
        aria-hidden="true"
        style={{ width: size, height: size }}
        className={mergeClassNames('shrink-0 rounded-full', dot, pulsing && 'motion-safe:animate-pulse')}
      />
      {children}
    </span>
  );
}

export function StatusText({ tone = 'neutral', children, className, title }: LabelProps<StatusTone>): ReactNode {
  // Neutral text keeps its normal weight; the other tones are semibold, so they stand out by more
  // than colour.
  const weight = tone !== 'neutral' && 'font-semibold';
  return (
    <span title={title} className={mergeClassNames('text-[11.5px]', STATUS_TONES[tone].text, weight, className)}>
      {children}
    </span>
  );
}

export function Pill({ tone = 'neutral', children, className, title }: LabelProps<PillTone>): ReactNode {
  return (
    <span
      title={title}
      className={mergeClassNames(
        'inline-flex shrink-0 items-center gap-1 whitespace-nowrap rounded-full border border-shell-border',
        'bg-shell-surface px-2 py-px font-medium text-[11px]',
        PILL_TONES[tone],
        className,
      )}
    >
      {children}
    </span>
  );
}
