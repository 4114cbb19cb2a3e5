// The transcript block views on their own, with English messages.
import '#rarezaz/renderer/styles.css';
import type { ReactNode } from 'react';
import { IntlProvider } from 'use-intl';
import { QuestionBlock, type QuestionBlockProps } from '#app-renderer/chat/question-block.tsx';
import { ThinkingBlock, type ThinkingBlockProps } from '#app-renderer/chat/thinking-block.tsx';
import en from '#messages/en.json' with { type: 'json' };

/** The `onAnswer` calls so far, each with the means to fail it. */
export const submissions: { readonly args: unknown[]; readonly reject: (error: Error) => void }[] = [];

const onAnswer = (...args: unknown[]) => new Promise((_, reject) => submissions.push({ args, reject }));

const inEnglish = (view: ReactNode): ReactNode => (
  <IntlProvider locale="en" messages={en}>
    <div className="app-theme-scope">{view}</div>
  </IntlProvider>
);

export const question = (block: QuestionBlockProps['block']): ReactNode =>
  inEnglish(<QuestionBlock block={block} onAnswer={onAnswer} />);

export const thinking = (props: ThinkingBlockProps): ReactNode => inEnglish(<ThinkingBlock {...props} />);
