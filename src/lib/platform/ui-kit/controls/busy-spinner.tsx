import type { ReactNode } from 'react';

export function BusySpinner(): ReactNode {
  return (
    <span
      aria-hidden="true"
      className="inline-block size-3 shrink-0 animate-spin rounded-full border-2 border-current border-t-transparent"
    />
  );
}
