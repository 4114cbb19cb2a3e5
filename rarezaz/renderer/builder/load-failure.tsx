import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';

interface LoadFailureProps {
  readonly text: string;
  readonly onRetry: () => void;
}

/** Takes the place of what couldn't be loaded. */
export function LoadFailure({ text, onRetry }: LoadFailureProps): ReactNode {
  const t = useTranslations('rarezaz.builder');
  return (
    <ShellBanner className="m-6">
      <div className="flex items-center justify-between gap-3">
        {text}
        <ShellButton size="sm" onClick={onRetry}>
          {t('retry')}
        </ShellButton>
      </div>
    </ShellBanner>
  );
}
