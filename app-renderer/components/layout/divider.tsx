/*
 * Draws a horizontal line: a plain hr when there is no label, otherwise the interpolated label
 * between two stretching rules, inside an element whose separator role stands in for the hr.
 */
import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';

export function DividerComponent({ node: { label }, interpolate }: ComponentRendererProps<'Divider'>): ReactNode {
  if (!label) return <hr className="kivo-divider h-px border-0 bg-border" />;
  const text = interpolate(label);
  const rule = <span className="h-px min-w-6 flex-1 bg-border" />;
  return (
    // biome-ignore lint/a11y/useSemanticElements: <hr> can't hold a label
    <div role="separator" aria-label={text} className="flex items-center gap-3">
      {rule}
      <span className="min-w-0 text-center text-muted-foreground text-xs">{text}</span>
      {rule}
    </div>
  );
}
