import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

const SURFACES = {
  boxed: 'rounded-lg border border-border bg-background p-5',
  plain: 'py-2',
  band: 'rounded-xl bg-secondary/50 p-6',
};

export function SectionComponent({ node, interpolate, renderChild }: ComponentRendererProps<'Section'>): ReactNode {
  const { variant = 'boxed', anchor, title, children } = node;
  // Leaves room for a sticky navbar when a link scrolls here.
  const scroll = anchor ? 'scroll-mt-16' : '';
  return (
    <section
      id={anchor}
      className={`kivo-section kivo-section--${variant} flex flex-col gap-4 ${SURFACES[variant]} ${scroll}`}
    >
      {title && (
        <h2 className="kivo-section-title font-display font-semibold text-base text-foreground">
          {interpolate(title)}
        </h2>
      )}
      <div className="kivo-section-body flex flex-col gap-4">{renderChildren(children, renderChild)}</div>
    </section>
  );
}
