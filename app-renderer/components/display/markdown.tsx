import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { markdownModule } from '#app-renderer/markdown/lazy-markdown.tsx';
import { useLazyModule } from '#app-renderer/widgets/lazy-module.ts';

export function MarkdownComponent({ node, interpolate }: ComponentRendererProps<'Markdown'>): ReactNode {
  const text = interpolate(node.content);
  const module = useLazyModule(markdownModule);
  return (
    <div className="text-foreground leading-relaxed">
      {module ? (
        <module.RichText text={text} assets={node.assets} glossary={node.glossary} />
      ) : (
        <p className="whitespace-pre-wrap">{text}</p>
      )}
    </div>
  );
}
