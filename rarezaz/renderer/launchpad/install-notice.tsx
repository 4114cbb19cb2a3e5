import { type ReactNode, useEffect } from 'react';
import { useTranslations } from 'use-intl';
import { TEXT_BUTTON_CLASSES } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { type InstallResult, installError } from '#rarezaz/shared/installed-app.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { useRunningApps } from '../host/running-apps.ts';

interface InstallNoticeProps {
  readonly result: InstallResult;
  readonly setResult: (result: InstallResult | null) => void;
  /** False while the page shows an app, because it can't reach another one then. */
  readonly canOpen: boolean;
}

/** Says how an install ended, above whatever screen the user is on by then. */
export function InstallNotice({ result, setResult, canOpen }: InstallNoticeProps): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const running = useRunningApps();
  const isClosed = result.ok && result.hasOldWindow && running?.includes(result.app.id) === false;

  // The notice that asks to close a window goes with that window.
  useEffect(() => {
    if (isClosed) setResult(null);
  }, [isClosed, setResult]);

  async function open(appId: string): Promise<void> {
    setResult(await invokeHost('apps.openWindow', { appId }).then(() => null, installError));
  }

  return (
    <ShellBanner
      tone={result.ok ? 'info' : 'danger'}
      onDismiss={() => setResult(null)}
      dismissLabel={t('dismiss')}
      className="mx-3 mt-3 shrink-0"
    >
      {result.ok
        ? t(result.hasOldWindow ? 'updatedWhileRunning' : 'installedNotice', { name: result.app.name })
        : result.message}
      {canOpen && result.ok && !result.hasOldWindow && result.app.target === 'rarezaz' && (
        <button type="button" onClick={() => void open(result.app.id)} className={`ml-2 ${TEXT_BUTTON_CLASSES}`}>
          {t('open')}
        </button>
      )}
    </ShellBanner>
  );
}
