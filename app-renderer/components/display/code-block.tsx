import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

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

const COPIED_MS = 1500;

function CopyButton({ text }: { readonly text: string }): ReactNode {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const copy = async () => {
    try {
      await navigator.clipboard.writeText(text);
    } catch {
      // Clipboard access was denied. The label stays "Copy", which shows that nothing was copied.
      return;
    }
    setCopied(true);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setCopied(false), COPIED_MS);
  };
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
