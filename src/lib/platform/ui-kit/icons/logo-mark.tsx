import type { ReactNode } from 'react';

export interface LogoMarkProps {
  readonly className?: string;
  /** Fill of the inner shape: the accent colour or `currentColor`. */
  readonly solid?: 'accent' | 'current';
}

/** The host's logo: a leaf in a window. */
export function LogoMark({ className, solid = 'accent' }: LogoMarkProps): ReactNode {
  return (
    <svg viewBox="0 0 64 64" className={className} aria-hidden="true">
      <rect x="6" y="6" width="52" height="52" rx="15" fill="none" stroke="currentColor" strokeWidth="6" />
      <path
        d="M20 45V27a8 8 0 0 1 8-8h16v10a16 16 0 0 1-16 16z"
        fill={solid === 'accent' ? 'hsl(var(--shell-accent))' : 'currentColor'}
      />
    </svg>
  );
}
