import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

const SCALES = {
  regular: {
    1: 'font-display font-bold text-2xl',
    2: 'font-display font-semibold text-xl',
    3: 'font-semibold text-lg',
    4: 'font-medium text-base',
  },
  display: {
    1: 'text-balance font-bold font-display text-4xl tracking-tight sm:text-5xl',
    2: 'text-balance font-display font-semibold text-3xl tracking-tight sm:text-4xl',
    3: 'font-display font-semibold text-2xl',
    4: 'font-medium text-xl',
  },
};

export function HeadingComponent({ node, interpolate }: ComponentRendererProps<'Heading'>): ReactNode {
  const { level = 2, size = 'regular', content } = node;
  const Tag = `h${level}` as const;
  const hooks = `kivo-heading kivo-h${level} ${size === 'display' ? 'kivo-heading--display' : ''}`;
  return <Tag className={`${hooks} text-foreground ${SCALES[size][level]}`}>{interpolate(content)}</Tag>;
}
