import { Check, ChevronDown, Lock } from 'lucide-react';
import { type ReactNode, useCallback, useId, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ModelTier, TierAccess } from '#rarezaz/shared/cloud.ts';
import { formatCredits, formatTokenCount } from '../format/format-number.ts';
import { useDismissOnOutside } from '../hooks/use-dismiss-on-outside.ts';
import { mergeClassNames } from '../merge-class-names.ts';
import { MenuPanel } from './menu-panel.tsx';
import { ShellButton } from './shell-button.tsx';

type TierRow = TierAccess['tiers'][number];

export interface ModelTierPickerProps {
  readonly tiers: readonly TierRow[];
  readonly tier: ModelTier;
  /** Also called for the tier that is already chosen, but never for a locked one. */
  readonly onTierChange: (tier: ModelTier) => void;
  readonly creditBalanceMicro: number;
  readonly disabled?: boolean;
  /** Where the menu opens. */
  readonly placement?: 'top' | 'bottom';
}

/** Picks the Builder's model tier, and shows what each tier would draw on. */
export function ModelTierPicker(props: ModelTierPickerProps): ReactNode {
  const { tiers, tier, onTierChange, creditBalanceMicro, disabled = false, placement = 'top' } = props;
  const t = useTranslations('builder.composer');
  const [open, setOpen] = useState(false);
  const close = useCallback(() => setOpen(false), []);
  const wrapper = useDismissOnOutside<HTMLDivElement>(open, close);
  return (
    <div ref={wrapper} className="relative min-w-0">
      <ShellButton
        variant="ghost"
        title={t('menuTitle')}
        aria-haspopup="menu"
        aria-expanded={open}
        disabled={disabled}
        onClick={() => setOpen(!open)}
        className={mergeClassNames('max-w-full gap-1 px-2.5', open && 'bg-shell-subtle text-shell-fg')}
      >
        <span className="truncate">{t(`tier.${tier}`)}</span>
        <ChevronDown size={12} className={mergeClassNames('shrink-0 transition-transform', open && 'rotate-180')} />
      </ShellButton>
      {open && (
        <MenuPanel
          width={224}
          onClose={close}
          className={mergeClassNames(
            'right-0 max-w-[calc(100vw-32px)]',
            placement === 'top' ? 'bottom-full mb-2' : 'top-full mt-2',
          )}
        >
          <div className="px-2.5 pt-1 pb-1.5">
            <div className="font-semibold">{t('tierHeading')}</div>
            <div className="text-[11px] text-shell-muted">{t('tierHint')}</div>
          </div>
          {tiers.map(row => (
            <TierItem
              key={row.tier}
              row={row}
              isChosen={row.tier === tier}
              creditBalanceMicro={creditBalanceMicro}
              onPick={() => {
                close();
                onTierChange(row.tier);
              }}
            />
          ))}
        </MenuPanel>
      )}
    </div>
  );
}

interface TierItemProps {
  readonly row: TierRow;
  readonly isChosen: boolean;
  readonly creditBalanceMicro: number;
  readonly onPick: () => void;
}

function TierItem({ row, isChosen, creditBalanceMicro, onPick }: TierItemProps): ReactNode {
  const t = useTranslations('builder.composer');
  const tooltipId = useId();
  const { tier, state } = row;
  const explanation = explanationKey(row);
  return (
    <div className="group relative">
      <button
        type="button"
        role="menuitemradio"
        tabIndex={-1}
        aria-checked={isChosen}
        aria-describedby={tooltipId}
        disabled={state === 'locked'}
        onClick={onPick}
        className="peer grid w-full grid-cols-[14px_1fr_auto] items-center gap-x-2 rounded-lg px-2.5 py-1.5 text-left enabled:hover:bg-shell-subtle disabled:cursor-not-allowed! disabled:opacity-50"
      >
        <Check size={14} className={isChosen ? 'text-shell-accent' : 'invisible'} />
        <span className={mergeClassNames('flex items-center gap-1', isChosen ? 'font-semibold' : 'text-shell-muted')}>
          {state === 'locked' && <Lock size={11} className="shrink-0" />}
          {t(`tier.${tier}`)}
        </span>
        <span
          className={mergeClassNames('text-[11px]', state === 'credit' ? 'text-shell-accent-text' : 'text-shell-muted')}
        >
          {t(`tierStatus.${state}`, { tokens: formatTokenCount(row.remainingTokens ?? 0) })}
        </span>
        {explanation && (
          <span className="col-span-2 col-start-2 text-[11px] text-shell-muted">{t(`tierStatus.${explanation}`)}</span>
        )}
      </button>
      <div
        id={tooltipId}
        role="tooltip"
        className="pointer-events-none absolute right-0 bottom-full z-10 mb-1 hidden w-max max-w-60 rounded-lg bg-neutral-900 px-2.5 py-1.5 text-[11px] text-white shadow-lg ring-1 ring-white/15 group-hover:block peer-focus-visible:block"
      >
        {tier !== 'advanced' && <div>{t(`tierTooltip.${tier}`)}</div>}
        <b>{t('tierStatus.creditRemaining', { credits: formatCredits(Math.max(0, creditBalanceMicro)) })}</b>
      </div>
    </div>
  );
}

function explanationKey({ state, capTokens }: TierRow) {
  if (state === 'locked') return 'lockedSub';
  if (state === 'credit') return capTokens ? 'creditExhausted' : 'creditNoPlan';
  return undefined;
}
