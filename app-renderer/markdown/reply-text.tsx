import { type ComponentProps, createContext, memo, type ReactNode, useContext } from 'react';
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

const replyElements: Components = { ...markdownElements, a: ReplyLink, img: ReplyImage };

const InLink = createContext(false);

function ReplyLink(props: ComponentProps<'a'> & ExtraProps): ReactNode {
  return (
    <InLink value={true}>
      <MarkdownLink {...props} />
    </InLink>
  );
}

/**
 * Shows only the app's own files. A stranger's text can make the agent put the user's data into an image URL, and
 * loading it would send them to that server.
 */
function ReplyImage(props: ComponentProps<'img'> & ExtraProps): ReactNode {
  const { appId } = useRuntime();
  const isInLink = useContext(InLink);
  const { src, alt } = props;
  if (!src) return alt;
  if (parseUploadedFileUrl(src)?.appId === appId) return <MarkdownImage {...props} />;
  // A click would follow the inner one of two links.
  return isInLink ? alt || src : <MarkdownLink href={src}>{src}</MarkdownLink>;
}
