import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useCopy } from '#platform/ui-kit/hooks/use-copy.ts';

const HEIGHTS = { sm: 'max-h-32', md: 'max-h-72', lg: 'max-h-[32rem]' };

export function CodeBlockComponent({ node, interpolate }: ComponentRendererProps<'CodeBlock'>): ReactNode {
  const { language, copyable, height } = node;
  const text = interpolate(node.content);
  return (
    <div className="overflow-hidden rounded-lg border border-border bg-muted/50">
      {(language || copyable) && (
        <div className="flex min-h-9 items-center justify-between gap-3 border-border border-b px-3">
          <span className="text-muted-foreground text-xs uppercase tracking-wide">{language}</span>
          {copyable && <CopyButton text={text} />}
        </div>
      )}
      <pre className={`overflow-auto p-3 font-mono text-foreground text-xs leading-5 ${height ? HEIGHTS[height] : ''}`}>
        {text}
      </pre>
    </div>
  );
}

function CopyButton({ text }: { readonly text: string }): ReactNode {
  const [copied, copy] = useCopy(text);
  return (
    <button
      type="button"
      onClick={copy}
      className="rounded px-2 py-1 text-muted-foreground text-xs hover:bg-muted hover:text-foreground"
    >
      {copied ? 'Copied' : 'Copy'}
    </button>
  );
}
