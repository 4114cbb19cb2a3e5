// The transcript block views on their own, with English messages.
import '#rarezaz/renderer/styles.css';
import type { ReactNode } from 'react';
import { IntlProvider } from 'use-intl';
import { QuestionBlock, type QuestionBlockProps } from '#app-renderer/chat/question-block.tsx';
import { ThinkingBlock, type ThinkingBlockProps } from '#app-renderer/chat/thinking-block.tsx';
import en from '#messages/en.json' with { type: 'json' };

/** The `onAnswer` calls so far, each with the means to end it. */
export const submissions: (PromiseWithResolvers<void> & { readonly args: unknown[] })[] = [];

function onAnswer(...args: unknown[]): Promise<void> {
  const submission = { ...Promise.withResolvers<void>(), args };
  submissions.push(submission);
  return submission.promise;
}

const inEnglish = (view: ReactNode): ReactNode => (
  <IntlProvider locale="en" messages={en}>
    <div className="app-theme-scope">{view}</div>
  </IntlProvider>
);

export const question = (block: QuestionBlockProps['block']): ReactNode =>
  inEnglish(<QuestionBlock block={block} onAnswer={onAnswer} />);

export const thinking = (props: ThinkingBlockProps): ReactNode => inEnglish(<ThinkingBlock {...props} />);
