import { type ReactNode, useEffect, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellDropdownMenu, type ShellMenuItem } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import type { BuilderSession } from '#rarezaz/shared/builder.ts';
import { logFailure } from '#rarezaz/shared/invoke-host.ts';
import { builderTransport } from '../host/builder-transport.ts';
import { builderRoute } from '../routing/routes.ts';
import type { SetRoute } from '../routing/use-hash-route.ts';

export interface BuilderSessions {
  readonly current: BuilderSession;
  /** Always includes the current session. */
  readonly all: readonly BuilderSession[];
  readonly renameCurrent: (name: string) => void;
}

/** The list is fetched again whenever `opened` changes, that is on every `builder.open`. */
export function useBuilderSessions(appId: string, opened: BuilderSession): BuilderSessions {
  const [listed, setListed] = useState<readonly BuilderSession[]>([]);
  // Kept apart from the list: the first turn can name the session before the list has arrived.
  const [renamed, setRenamed] = useState<BuilderSession>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: `opened` triggers a refetch
  useEffect(() => {
    let isCurrent = true;
    builderTransport.listSessions(appId).then(list => isCurrent && setListed(list), logFailure('session list'));
    return () => {
      isCurrent = false;
    };
  }, [appId, opened]);
  const isOpened = (session: BuilderSession | undefined) => session?.id === opened.id;
  const current = [renamed, ...listed].find(isOpened) ?? opened;
  return {
    current,
    all: listed.some(isOpened) ? listed.map(session => (isOpened(session) ? current : session)) : [current, ...listed],
    renameCurrent: name => setRenamed({ id: opened.id, name }),
  };
}

interface SessionMenuProps {
  readonly appId: string;
  readonly sessions: BuilderSessions;
  readonly setRoute: SetRoute;
}

export function SessionMenu({ appId, sessions: { current, all }, setRoute }: SessionMenuProps): ReactNode {
  const t = useTranslations('rarezaz.builder');
  const nameOf = ({ name }: BuilderSession) => name || t('untitledSession');
  const open = ({ id }: BuilderSession) => setRoute(builderRoute(appId, id));
  const items: ShellMenuItem[] = [
    ...all.map(session => ({
      label: nameOf(session),
      current: session === current,
      // Routing to the open session could remount the screen and drop its stream and draft text.
      onSelect: () => session !== current && open(session),
    })),
    { kind: 'separator' },
    {
      label: t('newSession'),
      icon: <IconGlyph name="plus" size={14} />,
      onSelect: () => builderTransport.createSession(appId).then(open, logFailure('new session')),
    },
  ];
  return (
    <div className="flex h-10 shrink-0 items-center border-b px-2">
      <ShellDropdownMenu
        items={items}
        align="start"
        width={280}
        className="flex min-w-0"
        trigger={button => (
          <ShellButton variant="ghost" title={t('sessions')} {...button} className="min-w-0 shrink text-shell-fg">
            <span className="truncate">{nameOf(current)}</span>
            <IconGlyph name="chevron-down" size={12} className="text-shell-muted" />
          </ShellButton>
        )}
      />
    </div>
  );
}
