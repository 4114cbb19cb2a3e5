import { memo, type ReactNode } from 'react';
import Markdown from 'react-markdown';
import { markdownElements, markdownExtensions } from './markdown-elements.tsx';

/** Markdown without assets or a glossary. Memoized, so that a text is parsed only when it changes. */
export const MarkdownText = memo(function MarkdownText({ text }: { readonly text: string }): ReactNode {
  return (
    <Markdown remarkPlugins={markdownExtensions} components={markdownElements}>
      {text}
    </Markdown>
  );
});
