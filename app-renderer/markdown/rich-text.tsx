import { memo, type ReactNode, useMemo } from 'react';
import Markdown, { type Components, defaultUrlTransform } from 'react-markdown';
import type { ComponentRendererProps } from '../context/component-props.ts';
import { type GlossaryEntry, glossaryDefinitions, glossaryTreePlugin } from './glossary.ts';
import { GlossaryTerm } from './glossary-term.tsx';
import { MarkdownImage, MarkdownLink, markdownElements, markdownExtensions } from './markdown-elements.tsx';

export { ReplyText } from './reply-text.tsx';

type MarkdownNode = ComponentRendererProps<'Markdown'>['node'];

interface RichTextProps extends Pick<MarkdownNode, 'assets' | 'glossary'> {
  readonly text: string;
}

const NO_TERMS: GlossaryEntry[] = [];

/** Memoized: parsing a long text takes longer than rendering the rest of a page. */
export const RichText = memo(function RichText({ text, assets, glossary = NO_TERMS }: RichTextProps): ReactNode {
  const components = useMemo<Components>(() => {
    const definitions = glossaryDefinitions(glossary);
    return {
      ...markdownElements,
      img: props => <MarkdownImage {...props} assets={assets} />,
      a: props => <MarkdownLink {...props} assets={assets} />,
      ...(definitions.size > 0 && { span: props => <GlossaryTerm {...props} definitions={definitions} /> }),
    };
  }, [assets, glossary]);
  const treePlugins = useMemo(() => [glossaryTreePlugin(glossary)], [glossary]);
  return (
    <Markdown
      remarkPlugins={markdownExtensions}
      rehypePlugins={treePlugins}
      components={components}
      urlTransform={url => (url.startsWith('asset:') ? url : defaultUrlTransform(url))}
    >
      {text}
    </Markdown>
  );
});
