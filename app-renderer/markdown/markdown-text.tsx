import { memo, type ReactNode } from 'react';
import Markdown from 'react-markdown';
import { markdownChunks } from './markdown-chunks.ts';
import { markdownElements, markdownExtensions } from './markdown-elements.tsx';

/**
 * Markdown without assets or a glossary. Of a text that grows, as a streamed reply does, only the end is parsed again.
 */
export const MarkdownText = memo(function MarkdownText({ text }: { readonly text: string }): ReactNode {
  // biome-ignore lint/suspicious/noArrayIndexKey: chunks are identified by index
  return markdownChunks(text).map((chunk, index) => <Chunk key={index} text={chunk} />);
});

const Chunk = memo(function Chunk({ text }: { readonly text: string }): ReactNode {
  return (
    <Markdown remarkPlugins={markdownExtensions} components={markdownElements}>
      {text}
    </Markdown>
  );
});
