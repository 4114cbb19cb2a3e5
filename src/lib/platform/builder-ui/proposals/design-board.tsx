import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { DesignOptionBox } from './design-option-card.tsx';
import { DesignPreviewThumbnail } from './design-preview-thumbnail.tsx';
import { DesignReviseBox } from './design-revise-box.tsx';
import { ArchetypeLine, CAPTION_CLASS, RevisedFromLine } from './proposal-captions.tsx';
import type { DesignPick } from './use-design-pick.ts';

export interface DesignBoardProps {
  readonly proposals: DesignProposals;
  readonly chosenId: DesignPick['chosen'];
  readonly onPickOption: DesignPick['pick'];
  readonly onRevise: DesignPick['revise'];
  readonly onClose: () => void;
}

/** The options side by side at full size. */
export function DesignBoard({ proposals, chosenId, onPickOption, onRevise, onClose }: DesignBoardProps): ReactNode {
  const t = useTranslations('builder.designs');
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
        <ShellButton iconOnly aria-label={t('close')} onClick={onClose}>
          <IconGlyph name="x" size={14} />
        </ShellButton>
      </div>
      <ul className={`grid @xl:grid-cols-2 grid-cols-1 gap-4 ${options.length === 3 ? '@4xl:grid-cols-3' : ''}`}>
        {options.map(option => (
          <DesignOptionBox key={option.id} {...{ proposals, option }} chosen={chosenId} pick={onPickOption} size="lg">
            <DesignPreviewThumbnail proposals={proposals} option={option} />
          </DesignOptionBox>
        ))}
      </ul>
      {onRevise && (
        <div className="max-w-[640px]">
          <DesignReviseBox onRevise={onRevise} size="lg" />
        </div>
      )}
    </div>
  );
}
