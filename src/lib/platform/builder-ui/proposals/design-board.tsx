/*
 * Renders a round of proposals as a responsive grid, with captions above it and a feedback box
 * below it. The pick state has two possible sources: the board's own hook, or an owner that passes
 * its state in. Whichever applies, the same `chosen` and `pick` go to each option box, which works
 * out for itself whether it is the chosen one. The close button and the feedback box appear just
 * when there is a handler for them.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { DesignOptionBox } from './design-option-card.tsx';
import { DesignPreviewThumbnail } from './design-preview-thumbnail.tsx';
import { DesignReviseBox } from './design-revise-box.tsx';
import { ArchetypeLine, CAPTION_CLASS, RevisedFromLine } from './proposal-captions.tsx';
import { type DesignPick, type SendMessage, useDesignPick } from './use-design-pick.ts';

export interface DesignBoardProps {
  readonly proposals: DesignProposals;
  readonly chosenId?: DesignPick['chosen'];
  /** The board then keeps the pick state itself. */
  readonly onPickDesign?: SendMessage | undefined;
  /** With `onRevise`, in place of `onPickDesign`, for an owner that keeps the pick state. */
  readonly onPickOption?: DesignPick['pick'];
  readonly onRevise?: DesignPick['revise'];
  readonly onClose?: () => void;
}

/** The options side by side at full size. */
export function DesignBoard(props: DesignBoardProps): ReactNode {
  const { proposals, chosenId, onPickDesign, onPickOption, onRevise, onClose } = props;
  const t = useTranslations('builder.designs');
  // Called even when the owner keeps the state, because React needs the same hooks in the same
  // order on each render. Its result is then ignored.
  const own = useDesignPick(onPickDesign, chosenId);
  // `onPickOption` alone decides the source. Without it, `onRevise` has no effect and `revise`
  // comes from the hook.
  const { chosen, pick, revise } = onPickOption ? { chosen: chosenId, pick: onPickOption, revise: onRevise } : own;
  // Three options get a third column on a wide container; any other number stays at two columns at
  // most.
  const { options } = proposals;
  return (
    <div className="@container flex flex-col gap-5 p-6">
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <h2 className="font-bold text-[17px]">{t('boardTitle')}</h2>
          <p className={CAPTION_CLASS}>{t('boardHint')}</p>
          <ArchetypeLine proposals={proposals} />
          <RevisedFromLine proposals={proposals} />
        </div>
        {onClose && (
          <ShellButton iconOnly aria-label={t('close')} onClick={onClose}>
            <IconGlyph name="x" size={14} />
          </ShellButton>
        )}
      </div>
      <ul className={`grid @xl:grid-cols-2 grid-cols-1 gap-4 ${options.length === 3 ? '@4xl:grid-cols-3' : ''}`}>
        {options.map(option => (
          <DesignOptionBox key={option.id} {...{ proposals, option, chosen, pick }} size="lg">
            <DesignPreviewThumbnail proposals={proposals} option={option} />
          </DesignOptionBox>
        ))}
      </ul>
      {revise && (
        <div className="max-w-[640px]">
          <DesignReviseBox proposals={proposals} onRevise={revise} size="lg" />
        </div>
      )}
    </div>
  );
}
