import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';

/** Tells screen readers whose message follows. Its parent must be positioned, or it would stretch the page. */
export function Speaker({ who }: { readonly who: 'user' | 'assistant' }): ReactNode {
  const t = useTranslations('runtime.chatPanel');
  return <span className="sr-only">{t(who === 'user' ? 'userSays' : 'assistantSays')}</span>;
}

/** For a message in which nothing follows its speaker. */
export const HIDDEN_WITHOUT_CONTENT = 'has-[>.sr-only:only-child]:hidden';
