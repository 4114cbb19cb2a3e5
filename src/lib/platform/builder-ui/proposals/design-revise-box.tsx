/*
 * Takes free-text feedback on a round and hands it, trimmed, to `onRevise`. Enter and the button
 * share one submit function, which ignores blank text. The draft is kept under a key made from the
 * round's options, so that another box for the same round can take it up.
 */
import { type ReactNode, useId } from 'react';
import { useTranslations } from 'use-intl';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { useImeSafeEnter } from '#platform/ui-kit/hooks/use-ime-safe-enter.ts';
import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';
import type { DesignViewSize } from './design-option-card.tsx';
import { proposalKey } from './proposal-blocks.ts';
import type { SendMessage } from './use-design-pick.ts';

const MAX_FEEDBACK_LENGTH = 300;

interface DesignReviseBoxProps {
  readonly proposals: DesignProposals;
  readonly onRevise: SendMessage;
  readonly size: DesignViewSize;
}

/** Asks the Builder for a new round of proposals. */
export function DesignReviseBox({ proposals, onRevise, size }: DesignReviseBoxProps): ReactNode {
  const t = useTranslations('builder.designs');
  // The card's box and the board's box can be on the page together, so a fixed id would tie a
  // label to the wrong field.
  const id = useId();
  const [text, setText] = useKeptState(`design feedback ${proposalKey(proposals)}`, '');
  const { compositionProps, isSubmitEnter } = useImeSafeEnter();
  const feedback = text.trim();
  // Each step needs the one before it: blank text sends nothing, and a falsy result from
  // `onRevise` keeps the draft for another try.
  const revise = () => feedback && onRevise(feedback) && setText('');
  return (
    <div className={`flex flex-col gap-1.5 ${size === 'lg' ? 'text-[13px]' : 'text-[12px]'}`}>
      <label htmlFor={id} className="font-semibold">
        {t('reviseTitle')}
      </label>
      <WritingArea
        id={id}
        rows={2}
        maxLength={MAX_FEEDBACK_LENGTH}
        placeholder={t('revisePlaceholder')}
        text={text}
        onWrite={setText}
        {...compositionProps}
        onKeyDown={event => {
          if (!isSubmitEnter(event)) return;
          // Keeps the submitting Enter from also adding a line break to the text.
          event.preventDefault();
          revise();
        }}
        className="resize-none rounded-lg border bg-shell-surface px-2.5 py-1.5 outline-none placeholder:text-shell-faint focus:border-shell-accent focus:shadow-shell-focus"
      />
      <ShellButton size={size === 'lg' ? 'md' : 'sm'} disabled={!feedback} onClick={revise} className="self-end">
        {t('reviseSubmit')}
      </ShellButton>
    </div>
  );
}
