import { useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { OpenedApp } from '../shared/installed-app.ts';
import { invokeHost } from '../shared/invoke-host.ts';
import type { SetRoute } from './use-hash-route.ts';

export interface AppRunViewProps {
  readonly appId: string;
  readonly sessionId: string | undefined;
  readonly isStandalone: boolean;
  readonly onBack: () => void;
  readonly setRoute: SetRoute;
}

/** Runs an installed app. */
export function AppRunView({ appId, sessionId }: AppRunViewProps): React.ReactNode {
  const t = useTranslations('rarezaz.run');
  const [opened, setOpened] = useState<OpenedApp>();
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    invokeHost('apps.open', { appId, sessionId }).then(setOpened, (error: Error) => setFailure(error.message));
  }, [appId, sessionId]);

  if (failure) return <p role="alert">{failure}</p>;
  return <main className="p-6">{opened ? opened.app.name : t('loading')}</main>;
}
