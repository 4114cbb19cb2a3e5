/*
 * Tells the user that the document needs a newer host and offers the way to get one. The banner
 * decides from its props whether and what to say, while UpgradeButton follows the live updater
 * state on its own and can be used without the banner. Its label and action go from checking over
 * downloading to restarting, with the download page as the way out where the self-update can't
 * help.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { installUpdate, openDownloadPage, useUpdaterState } from './updater.ts';

export interface UpgradeBannerProps {
  /** The number of document parts rendered as placeholders. */
  readonly degradedCount: number;
  /** This host is too old to continue. */
  readonly upgradeRequired: boolean;
  /**
   * If null, the message receives the word none in place of a version.
   */
  readonly minHostVersion: string | null;
}

/** Explains why a newer host is needed and offers the update. Renders nothing if none is needed. */
export function UpgradeBanner({ degradedCount, upgradeRequired, minHostVersion }: UpgradeBannerProps): ReactNode {
  const t = useTranslations('rarezaz.upgrade');
  // A required upgrade shows the banner even with a count of 0, and its message wins over the one
  // about placeholders.
  if (!upgradeRequired && degradedCount === 0) return null;
  return (
    <div
      role="status"
      className="flex w-full shrink-0 items-center gap-2.5 border-shell-warn/30 border-b bg-shell-warn/10 px-3 py-2 text-[12px] text-shell-warn"
    >
      <IconGlyph name="alert-triangle" size={14} />
      <span className="min-w-0 flex-1">
        {upgradeRequired
          ? t('required', { version: minHostVersion ?? 'none' })
          : t('degraded', { count: degradedCount })}
      </span>
      <UpgradeButton />
    </div>
  );
}

/** Starts the self-update, or opens the download page if that is unavailable or finds nothing. */
export function UpgradeButton(): ReactNode {
  const t = useTranslations('rarezaz.upgrade');
  const state = useUpdaterState();
  // Covers the time between the click and the host's own checking state, so the button is disabled
  // at once.
  const [isChecking, setIsChecking] = useState(false);

  async function update(): Promise<void> {
    // With the state still unknown, the download page is the one route that doesn't depend on the
    // updater.
    if (!state || state.phase === 'unsupported') return openDownloadPage();
    setIsChecking(true);
    // A rejected call is turned into the error phase, so it opens the download page too and the
    // flag below is still cleared.
    const { phase } = await invokeHost('updater.check').catch(() => ({ phase: 'error' }));
    // Idle after a check means that nothing newer was found. In other phases, such as downloading,
    // the button simply follows the state.
    if (phase === 'idle' || phase === 'error') openDownloadPage();
    setIsChecking(false);
  }

  const buttonProps = { size: 'sm', className: 'border-shell-warn/40 text-shell-warn hover:bg-shell-warn/10' } as const;
  // Tested before isChecking, so a finished download offers the restart even while the check call
  // is still pending.
  if (state?.phase === 'ready') {
    return (
      <ShellButton {...buttonProps} onClick={installUpdate}>
        {t('restart', { version: state.version })}
      </ShellButton>
    );
  }
  if (state?.phase === 'downloading' || state?.phase === 'checking' || isChecking) {
    return (
      <ShellButton {...buttonProps} disabled>
        {state?.phase === 'downloading' ? t('downloading', { percent: state.percent }) : t('checking')}
      </ShellButton>
    );
  }
  return (
    <ShellButton {...buttonProps} onClick={() => void update()}>
      {t('cta')}
    </ShellButton>
  );
}
