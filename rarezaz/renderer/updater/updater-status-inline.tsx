/*
 * Shows the updater state as a short status text with at most one control beside it.
 * UpdaterStatusInline decides whether there is anything to show, and Phase picks the wording and
 * the action for the current phase. Most actions only open the update window, but a finished
 * download can be installed from here directly.
 */
import type { ComponentProps, ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton, TEXT_BUTTON_CLASSES } from '#platform/ui-kit/controls/shell-button.tsx';
import { StatusDot } from '#platform/ui-kit/controls/status.tsx';
import { mergeClassNames } from '#platform/ui-kit/merge-class-names.ts';
import { tellHost } from '#rarezaz/shared/invoke-host.ts';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import { installUpdate, openUpdaterWindow, useUpdaterState } from './updater.ts';

/** The self-update status, as the last item of the launchpad's footer line. */
export function UpdaterStatusInline(): ReactNode {
  const state = useUpdaterState();
  // Returning null here also drops the leading dot, so the footer line doesn't end in a stray
  // separator. Of the unsupported installs, only one that can be fixed by moving the app is worth
  // a mention.
  if (!state || (state.phase === 'unsupported' && state.reason !== 'move-to-applications')) return null;
  return (
    <>
      <span aria-hidden="true">·</span>
      <span
        role="status"
        title={state.phase === 'error' ? state.message : undefined}
        className="inline-flex items-center gap-2"
      >
        <Phase state={state} />
      </span>
    </>
  );
}

function Phase({ state }: { readonly state: UpdateState }): ReactNode {
  const t = useTranslations('rarezaz.updater');
  // The unsupported case needs no look at the reason, because the caller lets only
  // move-to-applications through.
  switch (state.phase) {
    case 'unsupported':
      return <Link onClick={() => tellHost('updater.moveToApplications')}>{t('moveToApplications')}</Link>;
    case 'idle':
      // Both labels open the update window. The tooltip names the check, which the up-to-date
      // label alone wouldn't reveal.
      return (
        <Link title={t('check')} onClick={openUpdaterWindow}>
          {t(state.checkedAt ? 'upToDate' : 'check')}
        </Link>
      );
    case 'checking':
      return t('checking');
    case 'downloading':
      return (
        <Link onClick={openUpdaterWindow}>{t('downloading', { version: state.version, percent: state.percent })}</Link>
      );
    // The restart button installs at once, without the detour through the update window.
    case 'ready':
      return (
        <>
          <StatusDot tone="accent" className="text-[11px]">
            {t('ready', { version: state.version })}
          </StatusDot>
          <ShellButton size="xs" onClick={installUpdate}>
            {t('restart')}
          </ShellButton>
        </>
      );
    case 'error':
      return (
        <>
          <StatusDot tone="warn" className="text-[11px]">
            {t('failed')}
          </StatusDot>
          <Link onClick={openUpdaterWindow}>{t('retry')}</Link>
        </>
      );
  }
}

/**
 * The props are spread last, so a className passed in would replace the classes here instead of
 * adding to them.
 */
const Link = (props: ComponentProps<'button'>): ReactNode => (
  <button
    type="button"
    className={mergeClassNames(TEXT_BUTTON_CLASSES, 'font-normal text-shell-muted hover:text-shell-fg')}
    {...props}
  />
);
