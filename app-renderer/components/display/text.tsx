import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

const SIZES = {
  ui: 'text-sm leading-6',
  md: 'text-base leading-7',
  lg: 'text-lg leading-8',
  lead: 'text-xl leading-8 tracking-[-0.01em]',
};

export function TextComponent({ node, interpolate }: ComponentRendererProps<'Text'>): ReactNode {
  const color = node.variant === 'muted' ? 'text-muted-foreground' : 'text-foreground';
  return (
    <p className={`kivo-text whitespace-pre-line ${SIZES[node.size ?? 'ui']} ${color}`}>{interpolate(node.content)}</p>
  );
}
