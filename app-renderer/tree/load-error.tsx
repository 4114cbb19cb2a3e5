import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { useQueryManager } from '#platform/runtime/react/runtime-hooks.ts';
import { useBusy } from '../context/use-busy.ts';

/** Neighbours fail for the same reason, and one button loads everything again, so only the first is shown. */
const ONLY_FIRST = '[:has(>.kivo-load-error)+*>&]:hidden [.kivo-load-error+&]:hidden';

/** Stands for a component whose data could not be loaded. */
export function LoadError({ reason }: { readonly reason: string }): ReactNode {
  const t = useTranslations('runtime.loadError');
  const queryManager = useQueryManager();
  const [busy, run] = useBusy();
  return (
    <div
      role="alert"
      className={`kivo-load-error flex flex-wrap items-baseline gap-x-3 gap-y-1 text-destructive-text text-sm ${ONLY_FIRST}`}
    >
      <span>{t('message', { reason })}</span>
      <button
        type="button"
        aria-disabled={busy || undefined}
        onClick={() => run(queryManager.reloadFailed)}
        className="font-medium underline underline-offset-2 aria-disabled:opacity-50"
      >
        {t('retry')}
      </button>
    </div>
  );
}
