import { useState } from 'react';
import { useTranslations } from 'use-intl';
import type { DesignProposal } from '#platform/dsl/document/design-proposals.ts';

/** Sends a text as the user's next chat message. Returns false if none can be sent now. */
export type SendMessage = (text: string) => boolean;

/** What the user can do with one round of proposals. The actions are absent while they aren't offered. */
export interface DesignPick {
  readonly chosen: string | undefined;
  readonly pick: ((option: DesignProposal) => void) | undefined;
  readonly revise: SendMessage | undefined;
}

/** Both actions send an ordinary chat message, and only one of them can be taken. `chosenId` is an earlier pick. */
export function useDesignPick(send: SendMessage | undefined, chosenId?: string): DesignPick {
  const t = useTranslations('builder.designs');
  const [pickedId, setPickedId] = useState<string>();
  const [isRevised, setIsRevised] = useState(false);
  const chosen = chosenId ?? pickedId;
  if (!send || chosen !== undefined || isRevised) return { chosen, pick: undefined, revise: undefined };
  return {
    chosen,
    pick({ id, name }) {
      if (send(t('pickPrompt', { id, name }))) setPickedId(id);
    },
    revise(feedback) {
      const isSent = send(t('revisePrompt', { feedback }));
      if (isSent) setIsRevised(true);
      return isSent;
    },
  };
}
