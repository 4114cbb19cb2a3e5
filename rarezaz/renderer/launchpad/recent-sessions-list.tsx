/*
 * Shows up to four sessions of one app as buttons, each of which hands its session id to `onOpen`.
 * The sessions come from the host for the given `appId`; `followReply` receives that request
 * together with the names of two host events, and puts what it gets into the component's only
 * state. Rendering reads nothing but that state.
 */
import { History } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { PanelCaption } from '#platform/ui-kit/controls/shell-parts.tsx';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { followReply } from '../host/follow-reply.ts';
import { Age } from './age.tsx';

interface RecentSessionsListProps {
  readonly appId: string;
  readonly onOpen: (sessionId: string) => void;
}

/**
 * Applied to the order in which the host sent the sessions: of six, the last two are left out, and
 * the first one gets the accented label.
 */
const MAX_SESSIONS = 4;

export function RecentSessionsList({ appId, onOpen }: RecentSessionsListProps): ReactNode {
  const t = useTranslations('rarezaz.launcher');
  const [sessions, setSessions] = useState<readonly SessionSummary[]>();
  // The list is only a shortcut, so a failure isn't reported.
  useEffect(
    () =>
      followReply(['windows:changed', 'session:named'], () => invokeHost('sessions.list', { appId }), setSessions, []),
    [appId],
  );

  // Covers both undefined, before the first reply, and an empty list, so the caption never stands
  // without rows.
  if (!sessions?.length) return null;
  return (
    <div className="-mx-2 mt-4">
      <PanelCaption className="mb-1 px-2">{t('recentSessions')}</PanelCaption>
      {sessions.slice(0, MAX_SESSIONS).map(({ id, name, createdAt }, index) => (
        <button
          key={id}
          type="button"
          onClick={() => onOpen(id)}
          className="flex w-full items-center gap-2 rounded-lg px-2 py-1 text-left hover:bg-shell-subtle"
        >
          <History size={12} className="shrink-0 text-shell-faint" />
          <span className="min-w-0 flex-1 truncate text-[12px]">{name || id.slice(0, 8)}</span>
          <Age since={createdAt} />
          <span
            className={`shrink-0 text-[11.5px] ${index === 0 ? 'font-semibold text-shell-accent-text' : 'text-shell-muted'}`}
          >
            {t('actions.resume')}
          </span>
        </button>
      ))}
    </div>
  );
}
