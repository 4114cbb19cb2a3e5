/*
 * Shows a round of proposals as a horizontally scrolling strip in the chat and opens the same
 * round as a large board in a modal dialog. The card holds the pick state and passes it to the
 * strip and the overlay, so both show the same choice. The overlay is mounted while `isComparing`
 * is true; each way of closing it goes through the dialog's native `close` event, which resets
 * that flag. Picking or revising inside the overlay closes the dialog first and then runs the
 * card's own handler.
 */
import { Maximize2 } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import { DesignBoard } from './design-board.tsx';
import { DesignOptionBox } from './design-option-card.tsx';
import { DesignPreviewThumbnail } from './design-preview-thumbnail.tsx';
import { DesignReviseBox } from './design-revise-box.tsx';
import { ArchetypeLine, CAPTION_CLASS, RevisedFromLine } from './proposal-captions.tsx';
import { type DesignPick, type SendMessage, useDesignPick } from './use-design-pick.ts';

export interface DesignProposalsCardProps {
  readonly proposals: DesignProposals;
  /** Without it, nothing can be picked. */
  readonly onPickDesign?: SendMessage | undefined;
  readonly chosenId?: string | undefined;
  /** A newer round exists. */
  readonly superseded: boolean;
}

/** One round of design proposals in the chat. */
export function DesignProposalsCard(props: DesignProposalsCardProps): ReactNode {
  const { proposals, onPickDesign, chosenId, superseded } = props;
  const t = useTranslations('builder.designs');
  // A superseded round hands the hook neither a sender nor a chosen id, so an old round isn't
  // acted on or marked from these props. Comparing its options stays possible.
  const { chosen, pick, revise } = useDesignPick(
    superseded ? undefined : onPickDesign,
    superseded ? undefined : chosenId,
  );
  // Also serves as the key of the small feedback box: opening turns it from "false" to "true" and
  // closing turns it back, so the box is remounted both times.
  const [isComparing, setIsComparing] = useState(false);
  const compare = () => setIsComparing(true);
  return (
    <section aria-label={t('title')} className="flex flex-col gap-2.5 rounded-xl border bg-shell-surface p-3">
      <div>
        <div className="flex items-start gap-2">
          <div className="flex min-h-6 min-w-0 flex-1 flex-wrap items-center gap-1.5">
            <h2 className="font-bold text-[13px]">{t('title')}</h2>
            {superseded && <Pill>{t('superseded')}</Pill>}
          </div>
          <ShellButton size="xs" onClick={compare}>
            <Maximize2 size={11} />
            {t('compare')}
          </ShellButton>
        </div>
        {!superseded && <p className={CAPTION_CLASS}>{t('hint')}</p>}
        <ArchetypeLine proposals={proposals} />
        <RevisedFromLine proposals={proposals} />
      </div>
      <ul className="-mx-3 flex snap-x snap-mandatory scroll-px-3 gap-2.5 overflow-x-auto px-3 pb-1.5 [scrollbar-width:thin]">
        {proposals.options.map(option => (
          <DesignOptionBox
            key={option.id}
            {...{ proposals, option, chosen, pick }}
            size="sm"
            className="w-[232px] shrink-0 snap-start"
          >
            <DesignPreviewThumbnail proposals={proposals} option={option} />
            {/* Laid over the thumbnail, not around it: the preview has buttons of its own. */}
            <button
              type="button"
              aria-label={t('compare')}
              onClick={compare}
              className="absolute inset-0 rounded-t-xl -outline-offset-2"
            />
          </DesignOptionBox>
        ))}
      </ul>
      {/* Remounted, so that it shows what was typed in the comparison's own box. */}
      {revise && <DesignReviseBox key={`${isComparing}`} proposals={proposals} onRevise={revise} size="sm" />}
      {isComparing && (
        <ComparisonOverlay {...{ proposals, chosen, pick, revise }} onClosed={() => setIsComparing(false)} />
      )}
    </section>
  );
}

interface ComparisonOverlayProps extends DesignPick {
  readonly proposals: DesignProposals;
  readonly onClosed: () => void;
}

/**
 * Relies on being mounted afresh for each opening, because the dialog is shown by an effect that
 * runs once.
 */
function ComparisonOverlay({ proposals, chosen, pick, revise, onClosed }: ComparisonOverlayProps): ReactNode {
  const t = useTranslations('builder.designs');
  const dialog = useRef<HTMLDialogElement>(null);
  // `showModal` needs the mounted element, hence the effect. Unlike the `open` attribute, it makes
  // the rest of the page inert, adds the backdrop and lets Escape close the dialog.
  useEffect(() => dialog.current?.showModal(), []);
  // Closing the dialog natively, instead of unmounting it, returns the focus to its opener.
  const close = () => dialog.current?.close();
  // Wraps a handler so that the dialog closes before it runs. An undefined handler stays
  // undefined, because the board decides by its presence whether to show the pick buttons and the
  // feedback box.
  const afterClosing = <Arg, Result>(action: ((arg: Arg) => Result) | undefined) =>
    action &&
    ((arg: Arg) => {
      // The `close` event is fired from a queued task, so `action` still runs before `onClosed`
      // unmounts the overlay. Its result must be returned: the feedback box clears its text only
      // on a truthy one.
      close();
      return action(arg);
    });
  // `onClose` covers Escape, the board's close button, a backdrop click and a finished pick alike,
  // so `onClosed` is called in one place.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a modal dialog closes on Escape by itself
    <dialog
      ref={dialog}
      aria-label={t('boardTitle')}
      onClose={onClosed}
      onClick={event => event.target === event.currentTarget && close()}
      className="host-shadow-pop m-auto w-[calc(100%-32px)] max-w-[1400px] flex-col overflow-hidden rounded-2xl bg-shell-bg text-shell-fg [app-region:no-drag] backdrop:bg-black/45 open:flex"
    >
      {/* Covers the dialog, so a click on the dialog itself can only be one on its backdrop. */}
      <div className="overflow-y-auto">
        <DesignBoard
          proposals={proposals}
          chosenId={chosen}
          onPickOption={afterClosing(pick)}
          onRevise={afterClosing(revise)}
          onClose={close}
        />
      </div>
    </dialog>
  );
}
