// The indicators and notices around an assistant message's content.
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { ShellButton, TEXT_BUTTON_CLASSES } from '#platform/ui-kit/controls/shell-button.tsx';
import { ShellBanner } from '#platform/ui-kit/controls/shell-parts.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import type { PauseCode } from './turn/chat-items.ts';

export interface RetryControls {
  readonly onRetry: () => void;
  /**
   * Affects the Retry button only; the button that cancels the countdown stays usable.
   */
  readonly disabled: boolean;
  /** Seconds until the automatic resend; null if none is armed. */
  readonly autoRetryIn: number | null;
  /**
   * Can only be triggered while `autoRetryIn` is a number, because its button is rendered along
   * with the countdown.
   */
  readonly onCancelAutoRetry: () => void;
}

export interface ContinueControls {
  readonly onContinue: () => void;
  readonly disabled: boolean;
}

/**
 * The three dots start 160 ms apart, so that they bounce as a wave. Each delay is also the React
 * key, so the delays must differ. The dots hold no text, which is why the status needs its
 * `aria-label`.
 */
export function TypingIndicator(): ReactNode {
  const t = useTranslations('builder.chat');
  return (
    <div
      role="status"
      aria-label={t('thinking')}
      className="flex gap-1 self-start rounded-2xl rounded-bl-md border bg-shell-surface px-3 py-3.5"
    >
      {[0, 160, 320].map(delay => (
        <span
          key={delay}
          style={{ animationDelay: `${delay}ms` }}
          className="size-1.5 rounded-full bg-shell-faint motion-safe:animate-bounce"
        />
      ))}
    </div>
  );
}

export const BusyLine = ({ children }: { readonly children: ReactNode }): ReactNode => (
  <p role="status" className="flex items-center gap-2 px-1 text-[12px] text-shell-muted">
    <BusySpinner />
    {children}
  </p>
);

/**
 * Line breaks in the message are kept by `whitespace-pre-wrap`, and `min-w-0` lets the text shrink
 * inside the flex row instead of pushing the banner wider.
 */
export const ErrorBox = ({ children }: { readonly children: ReactNode }): ReactNode => (
  <ShellBanner>
    <div className="flex gap-2 whitespace-pre-wrap">
      <IconGlyph name="alert-triangle" size={14} className="mt-0.5" />
      <span className="min-w-0">{children}</span>
    </div>
  </ShellBanner>
);

/**
 * Holds no timer of its own: it shows whatever number `autoRetryIn` has, so the owner of the
 * countdown must pass a new value for each tick. The test is against null rather than falsiness,
 * so at 0 seconds the countdown and its cancel button are still shown.
 */
export function RetryBar({ retry }: { readonly retry: RetryControls }): ReactNode {
  const t = useTranslations('builder.chat');
  const { onRetry, disabled, autoRetryIn, onCancelAutoRetry } = retry;
  return (
    <div className="flex flex-wrap items-center gap-2 text-[12px] text-shell-muted">
      <ShellButton size="sm" disabled={disabled} onClick={onRetry}>
        <IconGlyph name="refresh" size={12} />
        {t('retry')}
      </ShellButton>
      {autoRetryIn !== null && (
        <>
          <span role="timer" className="tabular-nums">
            {t('autoRetryIn', { seconds: autoRetryIn })}
          </span>
          <button type="button" onClick={onCancelAutoRetry} className={TEXT_BUTTON_CLASSES}>
            {t('cancelAutoRetry')}
          </button>
        </>
      )}
    </div>
  );
}

/**
 * Requires its controls, unlike `PausedTurnNotice`, so this notice comes with a Continue button in
 * every case.
 */
export function MaxTurnsNotice({ controls }: { readonly controls: ContinueControls }): ReactNode {
  return <StopNotice textKey="maxTurnsNotice" controls={controls} />;
}

/**
 * `satisfies` makes the compiler demand an entry for every `PauseCode`, so a new code doesn't
 * compile until it has a message key here. `as const` keeps the values as literal types, from
 * which `StopNoticeProps` derives the keys it accepts.
 */
const PAUSE_NOTICES = {
  parked_timeout: 'pausedParkedNotice',
  wall_clock: 'pausedWallClockNotice',
  stall_timeout: 'pausedStallNotice',
} as const satisfies Record<PauseCode, string>;

/**
 * Without `controls` the notice still explains the pause but offers no button to continue.
 */
export function PausedTurnNotice({ code, controls }: { code: PauseCode; controls: ContinueControls | undefined }) {
  return <StopNotice textKey={PAUSE_NOTICES[code]} controls={controls} />;
}

interface StopNoticeProps {
  readonly textKey: (typeof PAUSE_NOTICES)[PauseCode] | 'maxTurnsNotice';
  readonly controls: ContinueControls | undefined;
}

function StopNotice({ textKey, controls }: StopNoticeProps): ReactNode {
  const t = useTranslations('builder.chat');
  return (
    <ShellBanner tone="warning">
      <p>{t(textKey)}</p>
      {controls && (
        <ShellButton
          variant="accent"
          size="sm"
          disabled={controls.disabled}
          onClick={controls.onContinue}
          className="mt-2"
        >
          {t('continueBuilding')}
        </ShellButton>
      )}
    </ShellBanner>
  );
}
