import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { type SessionPickerProps, sessionLabel, useSessionActions } from './use-session-actions.ts';

export interface SessionSwitcherProps extends SessionPickerProps {
  /** The edge of the button that the dropdown aligns with. */
  readonly align?: 'left' | 'right';
}

/** A button showing the current session, with a dropdown of all sessions. */
export function SessionSwitcher(props: SessionSwitcherProps): ReactNode {
  const { current, align = 'right' } = props;
  const t = useTranslations('rarezaz.run');
  const [isOpen, setIsOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const close = () => {
    setIsOpen(false);
    button.current?.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: handles key events bubbling from its children
    <div
      className="relative max-w-[240px] text-shell-fg"
      onKeyDown={({ key }) => key === 'Escape' && isOpen && close()}
    >
      <button
        ref={button}
        type="button"
        title={t('history')}
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="flex h-[28px] max-w-full items-center gap-[6px] rounded-full border border-shell-border bg-shell-surface px-[12px] text-[12px] hover:bg-shell-subtle"
      >
        <span className="truncate">{sessionLabel(current)}</span>
        <IconGlyph name="chevron-down" size={12} className="text-shell-muted" />
      </button>
      {isOpen && (
        <>
          <div
            data-kivo-session-backdrop=""
            aria-hidden="true"
            className="fixed inset-0 z-40 [app-region:no-drag]"
            onMouseDown={close}
          />
          <SessionList {...props} align={align} close={close} />
        </>
      )}
    </div>
  );
}

function SessionList(props: SessionSwitcherProps & { readonly close: () => void }): ReactNode {
  const { current, sessions, onOpen, align, close } = props;
  const t = useTranslations('rarezaz.run');
  const { create, rename, remove } = useSessionActions(props);
  const thenClose = (action: () => void) => () => {
    close();
    action();
  };
  const panel = useRef<HTMLDivElement>(null);
  // Deleting a session removes the focused button; refocus the panel so that Escape still works.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must rerun when the sessions change
  useEffect(() => {
    if (document.activeElement === document.body) panel.current?.focus();
  }, [sessions]);
  return (
    <div
      ref={panel}
      tabIndex={-1}
      className={mergeClassNames(
        'host-shadow-pop absolute top-full z-50 mt-[6px] w-[288px] rounded-[12px] border border-shell-border bg-shell-surface p-[6px] text-[12.5px] outline-none [app-region:no-drag]',
        align === 'left' ? 'left-0' : 'right-0',
      )}
    >
      <button type="button" onClick={thenClose(create)} className={mergeClassNames(ROW, 'w-full font-bold')}>
        {t('newSession')}
      </button>
      <hr className="my-[6px] border-shell-border" />
      <ul aria-label={t('history')} className={`max-h-[288px] ${SCROLLER}`}>
        {sessions.map(session => (
          <li key={session.id} className="group flex items-center">
            <button
              type="button"
              aria-current={session.id === current.id || undefined}
              onClick={thenClose(() => onOpen(session.id))}
              className={mergeClassNames(
                ROW,
                'min-w-0 flex-1 truncate',
                session.id === current.id ? 'font-semibold' : 'text-shell-fg/85',
              )}
            >
              {sessionLabel(session)}
            </button>
            <RowButton label={t('rename')} onClick={rename(session)} icon="edit" />
            <RowButton label={t('delete')} onClick={remove(session)} icon="x" />
          </li>
        ))}
      </ul>
    </div>
  );
}

/** Padded so that `overflow` doesn't clip the focus ring. */
export const SCROLLER = '-m-[4px] overflow-y-auto p-[4px]';

const ROW = 'rounded-[8px] px-[10px] py-[6px] text-left hover:bg-shell-subtle';

interface RowButtonProps {
  readonly label: string;
  readonly icon: 'edit' | 'x';
  readonly onClick: () => void;
  readonly className?: string;
}

/** Visible only while its row is hovered or has focus. */
export const RowButton = ({ label, icon, onClick, className }: RowButtonProps): ReactNode => (
  <button
    type="button"
    title={label}
    aria-label={label}
    onClick={onClick}
    className={mergeClassNames(
      'grid size-[24px] shrink-0 place-items-center rounded-[6px] text-shell-muted hover:text-shell-fg [@media(hover:hover)]:opacity-0 focus-visible:opacity-100 group-focus-within:opacity-100 group-hover:opacity-100',
      className,
    )}
  >
    <IconGlyph name={icon} size={13} />
  </button>
);
