/*
 * Renders the session picker as a list: a heading with a button for a new session, then a
 * scrolling row for each session. A click on a row goes straight to `onOpen`, while creating and
 * deleting go through `useSessionActions`, which calls the host first. The list keeps no state of
 * its own, so a deleted row goes away only when the parent passes new `sessions`.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { RowButton } from '#platform/ui-kit/controls/row-button.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { type SessionPickerProps, sessionLabel, useSessionActions } from './use-session-actions.ts';

/** The session list at the top of an app's own sidebar, in the app's theme. */
export function SessionSidebarList(props: SessionPickerProps): ReactNode {
  const { current, sessions, onOpen } = props;
  const t = useTranslations('rarezaz.run');
  // `create` is itself a click handler, but `remove` takes a session and returns one. Calling
  // `remove(session)` during render therefore deletes nothing yet.
  const { create, remove } = useSessionActions(props);
  return (
    <section data-kivo-session-sidebar="" aria-label={t('history')}>
      <div className="flex items-center justify-between py-[4px] pr-[2px] pl-[8px]">
        <h2 className="font-semibold text-[11px] text-muted-foreground uppercase tracking-wide">{t('history')}</h2>
        <button
          type="button"
          title={t('newSession')}
          aria-label={t('newSession')}
          data-once=""
          onClick={create}
          className="grid size-[20px] place-items-center rounded-[5px] text-muted-foreground hover:bg-muted hover:text-foreground"
        >
          <IconGlyph name="plus" size={13} />
        </button>
      </div>
      {/* Padded so that `overflow` doesn't clip the focus ring. */}
      <ul className="-m-[4px] max-h-[224px] overflow-y-auto p-[4px]">
        {sessions.map(session => {
          // Compared by id, because `current` need not be the same object as its entry in the
          // list. The result drives both the highlight and `aria-current`, which is left out of
          // the other rows.
          const isCurrent = session.id === current.id;
          return (
            <li key={session.id} className="group flex items-center">
              <button
                type="button"
                aria-current={isCurrent || undefined}
                onClick={() => onOpen(session.id)}
                className={mergeClassNames(
                  'min-w-0 flex-1 truncate rounded-[6px] px-[8px] py-[5px] text-left hover:bg-muted/60',
                  isCurrent && 'bg-muted font-medium',
                )}
              >
                {sessionLabel(session)}
              </button>
              <RowButton
                label={t('delete')}
                onClick={remove(session)}
                icon="x"
                className="text-muted-foreground hover:text-foreground"
              />
            </li>
          );
        })}
      </ul>
    </section>
  );
}
