/*
 * Asks for a typed keyword before it deletes an app, in a native modal dialog. The phase runs from
 * asking to deleting, and from there either to the caller's `onDeleted` or to failed, from which
 * the user can submit again. While it is deleting, the input, both buttons and the browser's own
 * ways to close the dialog are off. A deletion that wasn't confirmed is followed by a lookup of
 * the app, because the answer may be lost though the app is gone.
 */
import { type ReactNode, type SubmitEvent, useEffect, useId, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { SETTINGS_FIELD_CLASSES, SettingsHint, SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { DELETE_CONFIRM_KEYWORD } from '#rarezaz/shared/app-console.ts';
import { requestApp, writeApp } from '../api/app-api.ts';

export interface DeleteAppDialogProps {
  readonly appId: string;
  readonly name: string;
  /** The dialog stays in its deleting state until the caller unmounts it. */
  readonly onDeleted: () => void;
  /**
   * Called from the dialog's `close` event, so the cancel button, Escape and a click on the
   * backdrop take the same path.
   */
  readonly onClose: () => void;
}

export function DeleteAppDialog({ appId, name, onDeleted, onClose }: DeleteAppDialogProps): ReactNode {
  const t = useTranslations('builder.danger');
  const titleId = useId();
  const dialog = useRef<HTMLDialogElement>(null);
  const [text, setText] = useState('');
  const [phase, setPhase] = useState<'asking' | 'deleting' | 'failed'>('asking');
  const isDeleting = phase === 'deleting';
  // `showModal` needs the element in the document, so it runs in an effect. Opening the dialog
  // through the `open` attribute would give neither a backdrop nor an inert page behind it.
  useEffect(() => dialog.current?.showModal(), []);

  async function submit(event: SubmitEvent): Promise<void> {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setPhase('deleting');
    // The typed text goes along as the confirmation, trimmed in the same way as for the check that
    // enables the button.
    const isDeleted = (await writeApp(appId, 'DELETE', '', { confirm: text.trim() })) === true;
    // The lookup is made only if the deletion didn't report success. The phase isn't changed on
    // success, so the dialog can't be submitted twice.
    if (isDeleted || (await isGone(appId))) onDeleted();
    else setPhase('failed');
  }

  return (
    <dialog
      ref={dialog}
      aria-labelledby={titleId}
      // "any" closes on Escape and on a click on the backdrop.
      closedby={isDeleting ? 'none' : 'any'}
      onClose={onClose}
      className="host-shadow-pop m-auto w-[420px] max-w-[calc(100vw-2rem)] rounded-2xl border bg-shell-surface p-5 text-shell-fg backdrop:bg-black/30"
    >
      <form onSubmit={submit} className="flex flex-col gap-3">
        <h2 id={titleId} className="font-bold text-[15px]">
          {t('dialogTitle')}
        </h2>
        <SettingsHint className="wrap-anywhere text-[12.5px]">{t('dialogWarning', { name })}</SettingsHint>
        <label className="flex flex-col gap-1.5">
          {t('prompt', { keyword: DELETE_CONFIRM_KEYWORD })}
          <input
            value={text}
            placeholder={DELETE_CONFIRM_KEYWORD}
            disabled={isDeleting}
            autoComplete="off"
            autoCapitalize="none"
            spellCheck={false}
            onChange={event => setText(event.target.value)}
            className={`${SETTINGS_FIELD_CLASSES} font-mono`}
          />
        </label>
        <SettingsNotice>{phase === 'failed' && t('failed')}</SettingsNotice>
        <div className="flex justify-end gap-2">
          <ShellButton disabled={isDeleting} onClick={() => dialog.current?.close()}>
            {t('cancel')}
          </ShellButton>
          <ShellButton
            type="submit"
            variant="primary"
            disabled={isDeleting || text.trim() !== DELETE_CONFIRM_KEYWORD}
            className="bg-shell-danger"
          >
            {t(isDeleting ? 'deleting' : 'confirm')}
          </ShellButton>
        </div>
      </form>
    </dialog>
  );
}

/**
 * Takes only a 404 as proof that the app is gone. Any other failure, such as a 500, says nothing
 * about the app, so it counts as still there and the dialog shows the failure.
 */
async function isGone(appId: string): Promise<boolean> {
  const reply = await requestApp(appId, 'GET', '/workspace');
  return !reply.ok && reply.status === 404;
}
