/*
 * Renders the prompt field of the Builder chat together with its Send or Cancel button. The draft
 * comes from `useComposerText`, keyed by app, and both Enter and a click on Send go through
 * `submit`. That function hands the text to `onSend` and clears the draft only once it has been
 * accepted. While `pending` is set the field stays editable, so the next prompt can already be
 * typed, but nothing can be sent.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { primeTurnNotification } from '#platform/runtime/turns/turn-notification.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useImeSafeEnter } from '#platform/ui-kit/hooks/use-ime-safe-enter.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { useComposerText } from './composer-text.ts';

export interface ChatComposerProps {
  readonly appId: string;
  readonly pending: boolean;
  /**
   * Only tested for truthiness, so an empty string counts as no reason: the field stays enabled
   * and no warning appears.
   */
  readonly disabledReason: string | undefined;
  /** Returns false if the text can't be sent now. It then stays in the field. */
  readonly onSend: (text: string) => boolean;
  readonly onCancel: () => void;
  readonly tierPicker: ReactNode;
}

/** Owns the draft text, so that typing doesn't re-render the transcript. */
export function ChatComposer(props: ChatComposerProps): ReactNode {
  const { appId, pending, disabledReason, onSend, onCancel, tierPicker } = props;
  const t = useTranslations('builder');
  const [text, setText] = useComposerText(appId);
  const { compositionProps, isSubmitEnter } = useImeSafeEnter();
  const canSend = text.trim() !== '' && !pending && !disabledReason;

  function submit(): void {
    // `canSend` is checked here too because Enter gets this far even while the Send button is
    // disabled or replaced by Cancel. Trimming only serves that check: `onSend` receives the text
    // with its outer spaces and line breaks.
    if (!canSend || !onSend(text)) return;
    setText('');
    primeTurnNotification();
  }

  return (
    <>
      {disabledReason && <p className="px-1 text-[12px] text-shell-warn">{disabledReason}</p>}
      <div className="rounded-2xl border bg-shell-surface has-[textarea:focus]:border-shell-accent has-[textarea:focus]:shadow-shell-focus">
        <WritingArea
          rows={2}
          text={text}
          disabled={Boolean(disabledReason)}
          aria-label={t('chat.placeholder')}
          placeholder={pending ? t('composer.pendingPlaceholder') : t('chat.placeholder')}
          onWrite={setText}
          {...compositionProps}
          onKeyDown={event => {
            if (!isSubmitEnter(event)) return;
            // Without this, the Enter that submits would also insert a line break. It runs before
            // `submit` decides, so Enter in an empty field does nothing at all.
            event.preventDefault();
            submit();
          }}
          className="block w-full resize-none px-3 pt-2.5 text-[13px] leading-5 outline-none placeholder:text-shell-faint disabled:opacity-60"
        />
        <div className="flex items-center justify-end gap-1.5 px-2 pt-1 pb-2">
          {tierPicker}
          {/* Keyed, so that a focused Send button doesn't turn into Cancel under a repeated key press. */}
          {pending ? (
            <ShellButton key="cancel" onClick={onCancel}>
              {t('chat.cancelAutoRetry')}
            </ShellButton>
          ) : (
            <ShellButton
              key="send"
              variant="accent"
              iconOnly
              aria-label={t('chat.send')}
              title={t('chat.send')}
              disabled={!canSend}
              onClick={submit}
            >
              <IconGlyph name="arrow-up" size={15} />
            </ShellButton>
          )}
        </div>
      </div>
    </>
  );
}
