import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';

const SIZES = { sm: 16, md: 20, lg: 28 };

const TONES = {
  default: 'text-foreground',
  muted: 'text-muted-foreground',
  primary: 'text-primary',
  accent: 'text-accent-foreground',
};

export function IconComponent({ node }: ComponentRendererProps<'Icon'>): ReactNode {
  const { name, size = 'md', tone = 'default' } = node;
  return <IconGlyph name={name} size={SIZES[size]} className={TONES[tone]} />;
}
