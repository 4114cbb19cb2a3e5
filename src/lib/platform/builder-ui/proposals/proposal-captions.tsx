/*
 * Small caption lines about a round, shared by the chat card and the board so that both word them
 * alike. Each line renders nothing if the round lacks its field.
 */
import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import { isRarezazArchetypeId } from '#platform/dsl/design/rarezaz-archetypes.ts';
import type { DesignProposals } from '#platform/dsl/document/design-proposals.ts';

interface CaptionProps {
  readonly proposals: DesignProposals;
}

export const CAPTION_CLASS = 'mt-1 text-[11.5px] text-shell-muted leading-4';

export function ArchetypeLine({ proposals: { archetype } }: CaptionProps): ReactNode {
  const t = useTranslations('builder.designs');
  if (!archetype) return null;
  // The archetype's translated name is inserted into the outer message, so each archetype needs a
  // message of its own.
  const key = isRarezazArchetypeId(archetype) ? 'layoutAsRarezaz' : 'layoutAs';
  return <p className={CAPTION_CLASS}>{t(key, { type: t(`archetypes.${archetype}`) })}</p>;
}

export function RevisedFromLine({ proposals: { userFeedback } }: CaptionProps): ReactNode {
  const t = useTranslations('builder.designs');
  if (!userFeedback) return null;
  return <p className={`${CAPTION_CLASS} line-clamp-2`}>{t('revisedFrom', { feedback: userFeedback })}</p>;
}
