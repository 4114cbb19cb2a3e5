import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

const TONES = {
  default: 'bg-secondary text-secondary-foreground',
  success: 'bg-success/15 text-success-text',
  warning: 'bg-warning/15 text-warning-text',
  destructive: 'bg-destructive/10 text-destructive-text',
  info: 'bg-info/15 text-info-text',
};

export function BadgeComponent({ node, interpolate }: ComponentRendererProps<'Badge'>): ReactNode {
  const { variant = 'default', label } = node;
  return (
    <span
      className={`kivo-badge kivo-badge--${variant} inline-flex max-w-full items-center rounded-full px-2.5 py-0.5 font-medium text-xs ${TONES[variant]}`}
    >
      <span className="truncate">{interpolate(label)}</span>
    </span>
  );
}
