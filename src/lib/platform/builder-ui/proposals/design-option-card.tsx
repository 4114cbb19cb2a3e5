/*
 * Draws a single option as a list item: the caller's thumbnail on top, then name, traits,
 * signature and the pick control. The box compares the option's id with the chosen and the
 * recommended id, and hands the card below it plain booleans and a ready-bound callback. The
 * traits line depends on the archetype: a desktop one shows the native look and an accent, any
 * other the option's design language. The size switches type scale and padding, and decides
 * whether the rationale shows.
 */
import type { ReactNode } from 'react';
import { useMessages, useTranslations } from 'use-intl';
import { fieldAt } from '#base/records.ts';
import { isRarezazArchetypeId } from '#platform/dsl/design/rarezaz-archetypes.ts';
import { accentHsl } from '#platform/dsl/design/themes.ts';
import { type DesignProposal, type DesignProposals, designOptionNav } from '#platform/dsl/document/design-proposals.ts';
import { ShellButton } from '#platform/ui-kit/controls/shell-button.tsx';
import { Pill } from '#platform/ui-kit/controls/status.tsx';
import type { DesignPick } from './use-design-pick.ts';

/** "sm" in the chat, "lg" on the comparison board. */
export type DesignViewSize = 'sm' | 'lg';

export interface DesignOptionBoxProps extends Pick<DesignPick, 'chosen' | 'pick'> {
  readonly proposals: DesignProposals;
  readonly option: DesignProposal;
  readonly size: DesignViewSize;
  readonly className?: string;
  /** The thumbnail. */
  readonly children: ReactNode;
}

/** One option of a round: its thumbnail above its description. */
export function DesignOptionBox(props: DesignOptionBoxProps): ReactNode {
  // `pick` may be undefined. It is then passed on as undefined instead of being wrapped, since a
  // wrapper would be truthy and bring up a button that does nothing.
  const { proposals, option, chosen, pick, size, className = '', children } = props;
  // With nothing chosen, `chosen` is undefined and matches no option.
  const isChosen = option.id === chosen;
  return (
    <li
      className={`flex flex-col overflow-hidden rounded-xl border bg-shell-surface ${isChosen ? 'border-shell-accent' : ''} ${className}`}
    >
      <div className="relative border-b">{children}</div>
      <DesignOptionCard
        option={option}
        archetype={proposals.archetype}
        recommended={option.id === proposals.recommended}
        chosen={isChosen}
        onPick={pick && (() => pick(option))}
        size={size}
      />
    </li>
  );
}

interface DesignOptionCardProps {
  readonly option: DesignProposal;
  readonly archetype: DesignProposals['archetype'];
  readonly recommended: boolean;
  readonly chosen: boolean;
  readonly onPick: (() => void) | undefined;
  readonly size: DesignViewSize;
}

/**
 * The footer has three states: the chosen option shows a pill even if it could still be picked,
 * another option shows a button if there is `onPick`, and with neither the footer is left out. The
 * small size clamps the signature to two lines and omits the rationale.
 */
function DesignOptionCard({ option, archetype, recommended, chosen, onPick, size }: DesignOptionCardProps): ReactNode {
  const t = useTranslations('builder.designs');
  const isLarge = size === 'lg';
  return (
    <div className={`flex flex-1 flex-col gap-1 ${isLarge ? 'p-4 text-[13px]' : 'p-2.5 text-[11.5px]'}`}>
      <div className="flex items-center gap-1.5">
        <span className="font-semibold text-[11px] text-shell-muted">{option.id}</span>
        <span title={option.name} className={`truncate font-semibold ${isLarge ? 'text-[15px]' : 'text-[13px]'}`}>
          {option.name}
        </span>
        {recommended && <Pill tone="success">{t('recommended')}</Pill>}
      </div>
      <OptionTraits option={option} archetype={archetype} />
      <p className={isLarge ? '' : 'line-clamp-2'}>
        <span className="text-shell-muted">{t('signature')} · </span>
        {option.signature}
      </p>
      {isLarge && option.rationale && <p className="text-shell-muted">{option.rationale}</p>}
      {(chosen || onPick) && (
        <div className="mt-auto flex pt-1.5">
          {chosen ? (
            <Pill tone="accent">{t('chosen')}</Pill>
          ) : (
            <ShellButton variant="accent" size={isLarge ? 'md' : 'sm'} onClick={onPick}>
              {t('pick')}
            </ShellButton>
          )}
        </div>
      )}
    </div>
  );
}

/** Navigation frame, arrangement and look, as far as the option has them. */
function OptionTraits({ option, archetype }: Pick<DesignOptionCardProps, 'option' | 'archetype'>): ReactNode {
  const t = useTranslations('builder.designs');
  // Read as a raw object because use-intl's `t` reports a missing key as an error and returns the
  // key's path, which would end up in the visible line.
  const { arrangements } = useMessages().builder.designs;
  const nav = designOptionNav(option);
  // The arrangement is free text from the model, so it may have no message.
  const arrangement = archetype && option.arrangement && fieldAt(arrangements, archetype, option.arrangement);
  const isDesktop = isRarezazArchetypeId(archetype);
  // A desktop option gets the native label whatever its `design` says. A web option without a
  // design yields a falsy value, which the `filter` below removes along with its separator.
  const look = isDesktop ? t('nativeLook') : option.design && t(`languages.${option.design}`);
  return (
    <p className="text-shell-muted">
      {[nav && t(`nav.${nav}`), arrangement, look].filter(Boolean).join(' · ')}
      {isDesktop && <NativeLookAccentLabel accent={option.accent} />}
    </p>
  );
}

function NativeLookAccentLabel({ accent }: { readonly accent: DesignProposal['accent'] }): ReactNode {
  const t = useTranslations('builder.designs');
  // Tests the type, not truthiness, so a hue of 0 still gets its swatch. "system" and a missing
  // accent both show the system label.
  if (typeof accent !== 'number') return ` · ${t('accentSystem')}`;
  return (
    <>
      {' · '}
      <span className="whitespace-nowrap">
        <span
          style={{ backgroundColor: `hsl(${accentHsl(accent).light})` }}
          className="mr-1 inline-block size-2 rounded-full"
        />
        {t('accentHue')}
      </span>
    </>
  );
}
