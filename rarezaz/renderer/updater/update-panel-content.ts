// What the update window shows in each state.
import type { useTranslations } from 'use-intl';
import type { ShellButtonProps } from '#platform/ui-kit/controls/shell-button.tsx';
import { formatBytes } from '#platform/ui-kit/format/format-number.ts';
import { PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import type { UpdateState } from '#rarezaz/shared/update-state.ts';

/**
 * Content names its actions instead of holding handlers, so it can be built without a window.
 * Cancel, Later, OK and Hide all map to close and differ in their label only.
 */
export type PanelAction = 'close' | 'check' | 'restart' | 'move' | 'openDownloadPage';

export interface PanelButton {
  readonly label: string;
  readonly action: PanelAction;
  /** A button with a variant is the default button. */
  readonly variant?: ShellButtonProps['variant'];
}

/**
 * A field that is left out isn't rendered. For progress, undefined means no bar at all, which
 * differs from null.
 */
export interface PanelContent {
  readonly title: string;
  /** From 0 to 1, or null for an indeterminate bar. */
  readonly progress?: number | null;
  readonly detail?: string;
  /** Shown at the right of the detail. */
  readonly percent?: number;
  /** A failure's message, in place of the detail. */
  readonly error?: string;
  /** Shown at the left of the buttons. */
  readonly note?: string;
  readonly buttons?: readonly PanelButton[];
}

type Translate = ReturnType<typeof useTranslations<'rarezaz.updater'>>;

const product = PRODUCT_NAME;

/**
 * Depends on nothing but its arguments. There is no default case, so a phase without a case would
 * leave a path without a return, which the declared return type doesn't allow.
 */
export function panelContent(state: UpdateState, hostVersion: string, t: Translate): PanelContent {
  // Carries no variant, so the panel neither focuses this button nor lets Enter press it right
  // away.
  const close = (label: 'cancel' | 'later' | 'ok'): PanelButton => ({ label: t(`dialog.${label}`), action: 'close' });
  const primary = (label: string, action: PanelAction): PanelButton => ({ label, action, variant: 'primary' });
  // Shared by a finished check without a find and by the fallback for unsupported installs, which
  // differ only in their title.
  const nothingToDo = {
    detail: t('dialog.upToDateDetail', { version: hostVersion }),
    buttons: [primary(t('dialog.ok'), 'close')],
  };

  switch (state.phase) {
    case 'checking':
      return { title: t('checking'), progress: null, buttons: [close('cancel')] };
    case 'downloading':
      return {
        title: t('dialog.downloadingTitle', { product, version: state.version }),
        ...downloadProgress(state, t),
        note: t('dialog.downloadingDetail'),
        buttons: [{ label: t('window.hide'), action: 'close' }],
      };
    case 'ready':
      return {
        title: t('dialog.readyTitle', { product, version: state.version }),
        progress: 1,
        detail: t('dialog.readyDetail'),
        buttons: [close('later'), { label: t('dialog.restartNow'), action: 'restart', variant: 'accent' }],
      };
    case 'idle':
      // A null checkedAt means no check has finished yet, so the panel shows the running version
      // and offers one. With a time it reports that the app is up to date.
      return state.checkedAt
        ? { title: t('dialog.upToDateTitle', { product }), ...nothingToDo }
        : { title: `${product} ${hostVersion}`, buttons: [close('cancel'), primary(t('check'), 'check')] };
    case 'error':
      return {
        title: t('failed'),
        error: state.message,
        buttons: [{ label: t('dialog.openDownloadPage'), action: 'openDownloadPage' }, primary(t('retry'), 'check')],
      };
    case 'unsupported':
      // Two reasons have their own panels. Any other reaches the last return, which shows the
      // development-build title.
      if (state.reason === 'move-to-applications') {
        return {
          title: t('dialog.moveTitle', { product }),
          detail: t('dialog.moveDetail', { product }),
          buttons: [close('later'), primary(t('dialog.moveConfirm'), 'move')],
        };
      }
      if (state.reason === 'platform') {
        return {
          title: t('dialog.unsupportedPlatform'),
          buttons: [close('ok'), primary(t('dialog.openDownloadPage'), 'openDownloadPage')],
        };
      }
      return { title: t('dialog.unsupportedDev'), ...nothingToDo };
  }
}

function downloadProgress(
  { percent, transferred, total, bytesPerSecond }: Extract<UpdateState, { phase: 'downloading' }>,
  t: Translate,
): Pick<PanelContent, 'progress' | 'detail' | 'percent'> {
  // A total of 0 means the size isn't known yet. Leaving percent out as well keeps a meaningless
  // 0% off the panel.
  if (total <= 0) return { progress: null, detail: t('window.preparing') };
  const amounts = { done: formatBytes(transferred), total: formatBytes(total), rate: formatBytes(bytesPerSecond) };
  // The state counts percent from 0 to 100, the bar from 0 to 1: 50 becomes a progress of 0.5,
  // while the text still gets 50.
  return { progress: percent / 100, detail: t('window.progress', amounts), percent };
}
