import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

const TONES = {
  info: 'border-info/35 bg-info/10 text-info-text',
  success: 'border-success/35 bg-success/10 text-success-text',
  warning: 'border-warning/40 bg-warning/10 text-warning-text',
  destructive: 'border-destructive/35 bg-destructive/8 text-destructive-text',
};

export function AlertComponent({ node, interpolate }: ComponentRendererProps<'Alert'>): ReactNode {
  const { variant = 'info', title, description } = node;
  return (
    <div
      role="alert"
      className={`kivo-alert kivo-alert--${variant} rounded-lg border px-4 py-3 text-sm ${TONES[variant]}`}
    >
      {title && <p className="kivo-alert-title font-medium">{interpolate(title)}</p>}
      {description && <p className="not-first:mt-1">{interpolate(description)}</p>}
    </div>
  );
}
