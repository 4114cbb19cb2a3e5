import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { RichText } from '#app-renderer/markdown/lazy-markdown.tsx';

export function MarkdownComponent({ node, interpolate }: ComponentRendererProps<'Markdown'>): ReactNode {
  return (
    <div className="text-foreground leading-relaxed">
      <RichText text={interpolate(node.content)} assets={node.assets} glossary={node.glossary} />
    </div>
  );
}
