import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

/** The gaps between the children of a Row or Column. */
export const STACK_GAPS = { sm: 'gap-2', md: 'gap-4', lg: 'gap-6' };

// The padding keeps `overflow` from clipping focus rings.
const SCROLLER = '-m-1 overflow-y-auto p-1';

/** Content taller than these heights scrolls. */
export const MAX_HEIGHTS = {
  sm: `max-h-48 ${SCROLLER}`,
  md: `max-h-80 ${SCROLLER}`,
  lg: `max-h-[32rem] ${SCROLLER}`,
};

export function ColumnComponent({ node, renderChild }: ComponentRendererProps<'Column'>): ReactNode {
  const { gap = 'md', maxHeight, children } = node;
  return (
    <div className={`flex flex-col ${STACK_GAPS[gap]} ${maxHeight ? MAX_HEIGHTS[maxHeight] : ''}`}>
      {renderChildren(children, renderChild)}
    </div>
  );
}
