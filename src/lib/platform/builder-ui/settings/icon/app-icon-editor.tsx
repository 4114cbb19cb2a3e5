/*
 * Shows an app's icon and changes it to an uploaded image or an emoji, or removes it. All three
 * actions go through one runner, which clears the last error and disables the buttons until the
 * request has ended. An app has either an image or an emoji, so every patch of the record sets one
 * of the two fields and clears the other, or clears both. The emoji button below owns the popover
 * and hands a picked emoji back to the editor.
 */
import { Smile, Upload } from 'lucide-react';
import { type ChangeEvent, type ReactNode, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import { patchApp, requestApp } from '#platform/builder-ui/api/app-api.ts';
import type { AppEditorProps } from '#platform/builder-ui/api/service-copy.ts';
import { BusySpinner } from '#platform/ui-kit/controls/busy-spinner.tsx';
import { SettingsNotice } from '#platform/ui-kit/controls/settings-kit.tsx';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';
import { AppIcon } from '#platform/ui-kit/icons/app-icon.tsx';
import { APP_ICON_TYPES, type AppRecord } from '#rarezaz/shared/app-console.ts';
import { EmojiPicker } from './emoji-picker.tsx';

export function AppIconEditor({ app, onPatch }: AppEditorProps): ReactNode {
  const t = useTranslations('console.detail.icon');
  const [isBusy, whileBusy] = useBusy();
  const [error, setError] = useState<string | null>(null);
  // The file input is hidden, and the upload button opens it with a click from code.
  const fileInput = useRef<HTMLInputElement>(null);

  // The error is cleared inside the busy callback, so a message from the previous action
  // disappears as the next one starts.
  const run = (request: () => Promise<unknown>) =>
    whileBusy(async () => {
      setError(null);
      await request();
    });

  function onFileChosen({ currentTarget: input }: ChangeEvent<HTMLInputElement>): void {
    // The file has to be read before the input is cleared, as clearing also empties its file list.
    // It is undefined if nothing was chosen, and then no request starts.
    const file = input.files?.[0];
    // Otherwise choosing the same file again would fire no `change`.
    input.value = '';
    if (file) run(() => upload(file));
  }

  // The image's address is known only from the reply, so the record can't be patched before that.
  async function upload(file: File): Promise<void> {
    const form = new FormData();
    form.set('file', file);
    const reply = await requestApp<Pick<AppRecord, 'iconImageUrl'>>(app.id, 'POST', '/icon', form);
    // A reply without an address counts as a failure too, since there would be no image to show.
    if (reply.ok && reply.body.iconImageUrl) void onPatch({ iconImageUrl: reply.body.iconImageUrl, iconEmoji: null });
    else setError(t('uploadFailed'));
  }

  // The new value is known beforehand, so it is given to `onPatch` together with the request,
  // unlike in an upload. The request itself names only the emoji, while the local patch also
  // clears the image.
  async function saveEmoji(iconEmoji: string): Promise<void> {
    const result = await onPatch({ iconEmoji, iconImageUrl: null }, patchApp(app.id, { iconEmoji }));
    if (result !== true) setError(t('saveFailed'));
  }

  // The record loses its icon only after the service has agreed, and the remove button goes with
  // it.
  async function remove(): Promise<void> {
    const reply = await requestApp(app.id, 'DELETE', '/icon');
    if (reply.ok) void onPatch({ iconEmoji: null, iconImageUrl: null });
  }

  return (
    <>
      {/* The row's label is short, so the buttons may take some of its column. */}
      <div className="flex items-center gap-3 sm:w-max">
        <AppIcon
          name={app.name}
          imageUrl={app.iconImageUrl}
          emoji={app.iconEmoji}
          className="size-14"
          rounded="rounded-[13px]"
          textClassName="text-[28px]"
        />
        <div className="flex flex-wrap gap-1.5">
          <input ref={fileInput} type="file" hidden accept={APP_ICON_TYPES.join(',')} onChange={onFileChosen} />
          <ShellButton disabled={isBusy} onClick={() => fileInput.current?.click()}>
            {isBusy ? <BusySpinner /> : <Upload size={12} />}
            {t('upload')}
          </ShellButton>
          <PickEmojiButton disabled={isBusy} onPick={emoji => run(() => saveEmoji(emoji))} />
          {(app.iconImageUrl || app.iconEmoji) && (
            <ShellButton variant="ghost" disabled={isBusy} onClick={() => run(remove)}>
              {t('remove')}
            </ShellButton>
          )}
        </div>
      </div>
      <SettingsNotice>{error}</SettingsNotice>
    </>
  );
}

interface PickEmojiButtonProps {
  readonly disabled: boolean;
  /**
   * Called after the popover has been told to close.
   */
  readonly onPick: (emoji: string) => void;
}

/**
 * Keeps the open state of the picker, which is mounted only while open and so starts at its first
 * category each time.
 */
function PickEmojiButton({ disabled, onPick }: PickEmojiButtonProps): ReactNode {
  const t = useTranslations('console.detail.icon');
  const [isOpen, setIsOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  // The focused element disappears with the popover, so focus goes back to the button for keyboard
  // users. `preventScroll` keeps the page where it is.
  const close = () => {
    setIsOpen(false);
    button.current?.focus({ preventScroll: true });
  };
  return (
    <div className="relative flex">
      <ShellButton
        ref={button}
        disabled={disabled}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        // The picker would take this `mousedown` for one outside and close, and the click would then reopen it.
        onMouseDown={event => isOpen && event.stopPropagation()}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Smile size={12} />
        {t('pickEmoji')}
      </ShellButton>
      {isOpen && (
        <EmojiPicker
          onClose={close}
          onPick={emoji => {
            // Closing comes first, while the button can still take the focus. `onPick` starts a
            // save that disables it.
            close();
            onPick(emoji);
          }}
        />
      )}
    </div>
  );
}
