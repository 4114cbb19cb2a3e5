import { type ComponentProps, memo, type ReactNode } from 'react';
import Markdown, { type Components, type ExtraProps } from 'react-markdown';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { parseUploadedFileUrl } from '../values/media.ts';
import { markdownChunks } from './markdown-chunks.ts';
import { MarkdownImage, MarkdownLink, markdownElements, markdownExtensions } from './markdown-elements.tsx';

/** An agent's reply as Markdown. While it is streamed, only its end is parsed again. */
export const ReplyText = memo(function ReplyText({ text }: { readonly text: string }): ReactNode {
  // biome-ignore lint/suspicious/noArrayIndexKey: chunks are identified by index
  return markdownChunks(text).map((chunk, index) => <Chunk key={index} text={chunk} />);
});

const Chunk = memo(function Chunk({ text }: { readonly text: string }): ReactNode {
  return (
    <Markdown remarkPlugins={markdownExtensions} components={replyElements}>
      {text}
    </Markdown>
  );
});

const replyElements: Components = { ...markdownElements, img: ReplyImage };

/**
 * Shows only the app's own files. A stranger's text can make the agent put the user's data into an image URL, and
 * loading it would send them to that server.
 */
function ReplyImage(props: ComponentProps<'img'> & ExtraProps): ReactNode {
  const { appId } = useRuntime();
  const { src, alt } = props;
  if (!src) return alt;
  return parseUploadedFileUrl(src)?.appId === appId ? (
    <MarkdownImage {...props} />
  ) : (
    <MarkdownLink href={src}>{src}</MarkdownLink>
  );
}
