/*
 * Renders the session picker as a button with a dropdown menu. The menu is built anew on each
 * render from `sessions`: a "new session" entry, a separator, then one entry per session with its
 * own rename and delete buttons. Selecting an entry calls `onOpen` directly, and the other actions
 * come from `useSessionActions`.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { ShellDropdownMenu, type ShellMenuItem } from '#platform/ui-kit/controls/shell-dropdown-menu.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { type SessionPickerProps, sessionLabel, useSessionActions } from './use-session-actions.ts';

export interface SessionSwitcherProps extends SessionPickerProps {
  /** The edge of the button that the menu aligns with. */
  readonly align?: 'start' | 'end';
}

/** A button showing the current session, with a menu of all sessions. */
export function SessionSwitcher(props: SessionSwitcherProps): ReactNode {
  // The menu aligns with the button's end unless told otherwise. That suits the title bar, where
  // the picker sits at the far end, while the app's toolbar passes "start".
  const { current, sessions, onOpen, align = 'end' } = props;
  const t = useTranslations('rarezaz.run');
  const { create, rename, remove } = useSessionActions(props);
  const items: ShellMenuItem[] = [
    { label: <b>{t('newSession')}</b>, onSelect: create },
    { kind: 'separator' },
    ...sessions.map(session => ({
      id: session.id,
      label: sessionLabel(session),
      current: session.id === current.id,
      // Also runs for the current session, as the switcher does not filter it out.
      onSelect: () => onOpen(session.id),
      buttons: [
        { label: t('rename'), icon: 'edit' as const, onClick: rename(session) },
        { label: t('delete'), icon: 'x' as const, onClick: remove(session) },
      ],
    })),
  ];
  // `ShellDropdownMenu` owns the open state and hands it to the trigger as button props. The
  // backdrop exists only while `aria-expanded` is set and reuses the button's `onClick`, so a
  // press on it acts like a second click on the button.
  return (
    <ShellDropdownMenu
      items={items}
      align={align}
      width={288}
      className="max-w-[240px] text-shell-fg"
      trigger={button => (
        <>
          <button
            type="button"
            title={t('history')}
            {...button}
            className="flex h-[28px] max-w-full items-center gap-[6px] rounded-full border border-shell-border bg-shell-surface px-[12px] text-[12px] hover:bg-shell-subtle"
          >
            <span className="truncate">{sessionLabel(current)}</span>
            <IconGlyph name="chevron-down" size={12} className="text-shell-muted" />
          </button>
          {button['aria-expanded'] && (
            // Takes the presses that the window's drag regions and embedded pages would keep.
            <div
              data-kivo-session-backdrop=""
              aria-hidden="true"
              className="fixed inset-0 z-40 [app-region:no-drag]"
              onMouseDown={button.onClick}
            />
          )}
        </>
      )}
    />
  );
}
