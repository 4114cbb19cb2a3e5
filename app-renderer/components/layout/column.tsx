import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { drawChildren } from '#app-renderer/widgets/draw-children.tsx';

/** Between the children of a row or a column. */
export const STACK_GAPS = { sm: 'gap-2', md: 'gap-4', lg: 'gap-6' };

// With room at the edges, where it would cut off the ring around what has the focus.
const SCROLLER = '-m-1 overflow-y-auto p-1';

/** Beyond these heights content scrolls in place. */
export const MAX_HEIGHTS = {
  sm: `max-h-48 ${SCROLLER}`,
  md: `max-h-80 ${SCROLLER}`,
  lg: `max-h-[32rem] ${SCROLLER}`,
};

export function ColumnComponent({ node, renderChild }: ComponentRendererProps<'Column'>): ReactNode {
  const { gap = 'md', maxHeight, children } = node;
  return (
    <div className={`flex flex-col ${STACK_GAPS[gap]} ${maxHeight ? MAX_HEIGHTS[maxHeight] : ''}`}>
      {drawChildren(children, renderChild)}
    </div>
  );
}
