import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { errorMessage } from '#base/error-message.ts';
import type { CaughtError } from '#platform/ui-kit/error-boundary.tsx';

/** The error boundary's fallback for an app that threw while rendering. */
export function AppCrash({ error, resetError }: CaughtError): ReactNode {
  const t = useTranslations('appRunner.errorBoundary');
  return (
    <div role="alert" className="flex max-w-2xl flex-col items-start gap-3 p-6 text-shell-fg text-sm">
      <h1 className="font-semibold text-base">{t('title')}</h1>
      <p>{t('description')}</p>
      <pre className="max-h-48 max-w-full self-stretch overflow-auto whitespace-pre-wrap rounded-md border p-3 text-xs">
        {errorMessage(error)}
      </pre>
      <button type="button" onClick={resetError} className="h-8 rounded-md border px-3 font-medium text-xs">
        {t('retry')}
      </button>
    </div>
  );
}
