/*
 * Shows the self-update in its own window and carries out what its buttons ask for. The updater
 * state comes in through useUpdaterState, panelContent turns it into titles, progress and named
 * actions, and Panel draws them, looking up each button's handler by its action. The one piece of
 * local state is the restarting flag, which overrides the host's state from the click on Restart
 * until the install fails.
 */
import { type ReactNode, useEffect, useId, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { LogoMark } from '#platform/ui-kit/icons/logo-mark.tsx';
import type { HostInfo } from '#rarezaz/shared/api.ts';
import { invokeHost, tellHost } from '#rarezaz/shared/invoke-host.ts';
import { ProgressBar } from './progress-bar.tsx';
import { type PanelAction, type PanelContent, panelContent } from './update-panel-content.ts';
import { openDownloadPage, openUpdaterWindow, useUpdaterState } from './updater.ts';

/** The whole page of the "Software Update" window. */
export function UpdateWindowView({ host }: { readonly host: HostInfo }): ReactNode {
  const t = useTranslations('rarezaz.updater');
  const state = useUpdaterState();
  const [isRestarting, setIsRestarting] = useState(false);
  // The install runs after its call has been answered, so its failure arrives as a state.
  if (isRestarting && state?.phase === 'error') setIsRestarting(false);

  useEffect(() => {
    document.title = t('window.title');
  }, [t]);

  useEffect(() => {
    // While restarting, no listener is attached, so Escape can't close the window in the middle of
    // an install. Clearing the flag runs the effect again and brings the key back.
    if (isRestarting) return;
    const closeOnEscape = ({ key }: KeyboardEvent) => key === 'Escape' && window.close();
    window.addEventListener('keydown', closeOnEscape);
    return () => window.removeEventListener('keydown', closeOnEscape);
  }, [isRestarting]);

  // The Record type demands a handler for every PanelAction, so a new action can't be forgotten
  // here.
  const actions: Record<PanelAction, () => void> = {
    close: () => window.close(),
    check: openUpdaterWindow,
    // The flag is set before the call, so the buttons vanish at once and a second click is
    // impossible. A refused call clears it again, and the panel returns to the host's current
    // state.
    restart() {
      setIsRestarting(true);
      invokeHost('updater.install').catch(() => setIsRestarting(false));
    },
    // The panel has already put the question, so the move is sent as confirmed. The launchpad's
    // link sends the same message without that.
    move: () => tellHost('updater.moveToApplications', { confirmed: true }),
    openDownloadPage,
  };

  // Takes precedence over the host's state, which may still be ready at this point. No buttons are
  // passed, so Panel falls back to its empty list.
  if (isRestarting) return <Panel title={t('window.restarting')} progress={1} actions={actions} />;
  // Until the first state arrives, the panel shows an empty title and no buttons.
  return <Panel {...(state ? panelContent(state, host.hostVersion, t) : { title: '' })} actions={actions} />;
}

function Panel(props: PanelContent & { readonly actions: Record<PanelAction, () => void> }): ReactNode {
  const { title, progress, detail, percent, error, note, buttons = [], actions } = props;
  // Ties the progress bar to the heading, so the bar's accessible name is the current title.
  const titleId = useId();
  return (
    <main className="flex min-h-0 flex-1 select-none flex-col gap-2 px-5 pt-5 pb-4">
      <div className="flex min-h-0 flex-1 gap-4">
        <LogoMark className="size-12 shrink-0" />
        <div className="flex min-w-0 flex-1 flex-col gap-2">
          <h1 id={titleId} aria-live="polite" className="font-semibold text-[13px] leading-snug">
            {title}
          </h1>
          {progress !== undefined && <ProgressBar value={progress} labelledBy={titleId} />}
          {detail && (
            <p className="flex justify-between gap-3 text-[12px] text-shell-muted tabular-nums leading-snug">
              <span>{detail}</span>
              {percent !== undefined && <span>{percent}%</span>}
            </p>
          )}
          {error && (
            <p
              title={error}
              className="wrap-anywhere line-clamp-3 select-text text-[12px] text-shell-muted leading-snug"
            >
              {error}
            </p>
          )}
        </div>
      </div>
      <div className="flex items-center justify-end gap-2">
        {note && <p className="min-w-0 flex-1 text-[11px] text-shell-muted leading-snug">{note}</p>}
        {buttons.map(({ label, action, variant }) => (
          // Keyed by variant too: `autoFocus` only acts on mount.
          <ShellButton
            key={`${label} ${variant}`}
            variant={variant ?? 'secondary'}
            autoFocus={variant !== undefined}
            onClick={actions[action]}
          >
            {label}
          </ShellButton>
        ))}
      </div>
    </main>
  );
}
