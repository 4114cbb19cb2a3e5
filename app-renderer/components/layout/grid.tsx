import type { CSSProperties, ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

/** The gaps between the cells of a Grid or List. */
export const GRID_GAPS = { sm: 'gap-1.5', md: 'gap-3', lg: 'gap-5' };

export function GridComponent({ node, renderChild }: ComponentRendererProps<'Grid'>): ReactNode {
  const { columns = 2, gap = 'md', children } = node;
  const count = Math.max(1, columns);
  const { className, style } = gridColumnsStyle(count);
  // On a narrow page, up to four columns become a stack.
  const cell = { keepsPlace: count > 1, className: count > 4 ? '' : '@max-2xl:empty:hidden' };
  const hook = count <= 4 ? `kivo-grid--cols-${count}` : '';
  return (
    <div className={`kivo-grid ${hook} ${className} ${GRID_GAPS[gap]}`} style={style}>
      {renderChildren(children, renderChild, () => cell)}
    </div>
  );
}

/** Equal-width columns. Up to four columns collapse on narrow pages; more than four never do. */
export function gridColumnsStyle(columns: number): { className: string; style: CSSProperties } {
  if (columns > 4) return { className: 'grid', style: { gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` } };
  return {
    className:
      'grid grid-cols-1 @2xl:grid-cols-[repeat(var(--grid-cols-sm),minmax(0,1fr))] @3xl:grid-cols-[repeat(var(--grid-cols-md),minmax(0,1fr))]',
    style: { '--grid-cols-sm': Math.min(columns, 2), '--grid-cols-md': columns } as CSSProperties,
  };
}
