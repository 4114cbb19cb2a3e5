import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { useQueryManager } from '#platform/runtime/react/runtime-hooks.ts';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';

/** Says why data could not be loaded, with a button that loads it again. */
export function LoadError({ reason }: { readonly reason: string }): ReactNode {
  const t = useTranslations('runtime.loadError');
  const queryManager = useQueryManager();
  const [busy, run] = useBusy();
  return (
    <span role="alert" className="text-destructive-text">
      {t('message', { reason })}{' '}
      <button
        type="button"
        aria-disabled={busy || undefined}
        onClick={() => run(queryManager.reloadFailed)}
        className="font-medium underline underline-offset-2 aria-disabled:opacity-50"
      >
        {t('retry')}
      </button>
    </span>
  );
}
