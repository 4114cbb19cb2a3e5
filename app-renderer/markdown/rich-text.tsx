import { type ComponentProps, memo, type ReactNode, useMemo } from 'react';
import Markdown, { type Components, defaultUrlTransform, type ExtraProps } from 'react-markdown';
import { ownField } from '#base/records.ts';
import { parseAssetRef, withDownloadName } from '#platform/runtime/transport/asset-ref.ts';
import type { ComponentRendererProps } from '../context/component-props.ts';
import { useAssetSrc } from '../values/media.ts';
import { type GlossaryEntry, glossaryDefinitions, glossaryTreePlugin } from './glossary.ts';
import { GlossaryTerm } from './glossary-term.tsx';
import { MarkdownAnchor, markdownElements, markdownExtensions } from './markdown-elements.tsx';

export { MarkdownText } from './markdown-text.tsx';

type MarkdownNode = ComponentRendererProps<'Markdown'>['node'];

interface RichTextProps extends Pick<MarkdownNode, 'assets' | 'glossary'> {
  readonly text: string;
}

const NO_ASSETS = {};
const NO_TERMS: GlossaryEntry[] = [];

/** Memoized: parsing a long text takes longer than rendering the rest of a page. */
export const RichText = memo(function RichText({
  text,
  assets = NO_ASSETS,
  glossary = NO_TERMS,
}: RichTextProps): ReactNode {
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

type Assets = NonNullable<MarkdownNode['assets']>;

/** An "asset:" target names a key of the node's own `assets`, not an asset. */
function useNamedAsset(target: string | undefined, assets: Assets) {
  const reference = parseAssetRef(target ?? '');
  const asset = reference ? ownField(assets, reference.name) : undefined;
  return { url: useAssetSrc({ asset, src: target }), downloadAs: asset && reference?.downloadAs };
}

function MarkdownImage({
  assets,
  node: _,
  src,
  alt = '',
  ...props
}: ComponentProps<'img'> & ExtraProps & { assets: Assets }) {
  const { url } = useNamedAsset(typeof src === 'string' ? src : undefined, assets);
  return <img {...props} src={url} alt={alt} className="my-3 max-w-full rounded-md border border-border" />;
}

function MarkdownLink({ assets, href, ...props }: ComponentProps<'a'> & ExtraProps & { assets: Assets }) {
  const { url, downloadAs } = useNamedAsset(href, assets);
  return <MarkdownAnchor {...props} href={href} address={url && withDownloadName(url, downloadAs)} />;
}
