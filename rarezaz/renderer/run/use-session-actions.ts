/*
 * Builds the click handlers behind both session pickers. Each handler asks the user where needed,
 * then awaits the host, and only then tells the parent through `onOpen` or `onChanged`, so a
 * rejected call leaves the parent untouched.
 */
import { useTranslations } from 'use-intl';
import { useDialogs } from '#platform/ui-kit/controls/dialogs.tsx';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { invokeHost, logFailure } from '#rarezaz/shared/invoke-host.ts';

export interface SessionPickerProps {
  readonly appId: string;
  readonly current: SessionSummary;
  readonly sessions: readonly SessionSummary[];
  /** Without an id, the host picks the session. */
  readonly onOpen: (sessionId?: string) => void;
  /** Called after a session was renamed or deleted. */
  readonly onChanged: () => void;
}

/**
 * A session with no name shows the first eight characters of its id.
 */
export const sessionLabel = ({ name, id }: SessionSummary): string => name ?? id.slice(0, 8);

/** Create, rename and delete for an app's sessions. A failed action is logged and changes nothing. */
export function useSessionActions({ appId, current, onOpen, onChanged }: SessionPickerProps) {
  const t = useTranslations('rarezaz.run');
  const { confirm, askForText } = useDialogs();
  // Turns an async action into a handler that returns nothing and whose rejection ends in the log.
  const attempt = (action: () => Promise<void>) => () => void action().catch(logFailure('session action'));
  return {
    create: attempt(async () => onOpen((await invokeHost('sessions.create', { appId })).id)),

    rename: (session: SessionSummary) =>
      attempt(async () => {
        // Cancelling the prompt and entering only spaces both end here without a call, so a name
        // can't be cleared this way.
        const name = (await askForText(t('renamePrompt'), session.name ?? ''))?.trim();
        if (!name) return;
        await invokeHost('sessions.rename', { sessionId: session.id, name });
        onChanged();
      }),

    remove: (session: SessionSummary) =>
      attempt(async () => {
        const options = { action: t('delete'), isDangerous: true };
        if (!(await confirm(t('deleteConfirm', { name: sessionLabel(session) }), options))) return;
        await invokeHost('sessions.delete', { sessionId: session.id });
        // The deleted session can't be reloaded, so the host is asked to pick another one.
        // Otherwise the current session stays and only the list is refreshed.
        if (session.id === current.id) onOpen();
        else onChanged();
      }),
  };
}
