import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '../component-props.ts';
import { drawChildren } from '../draw-children.tsx';

/** Between the children of a row or a column. */
export const STACK_GAPS = { sm: 'gap-2', md: 'gap-4', lg: 'gap-6' };

/** Beyond these heights content scrolls in place. */
export const MAX_HEIGHTS = {
  sm: 'max-h-48 overflow-y-auto',
  md: 'max-h-80 overflow-y-auto',
  lg: 'max-h-[32rem] overflow-y-auto',
};

export function ColumnComponent({ node, renderChild }: ComponentRendererProps<'Column'>): ReactNode {
  const { gap = 'md', maxHeight, children } = node;
  return (
    <div className={`flex flex-col ${STACK_GAPS[gap]} ${maxHeight ? MAX_HEIGHTS[maxHeight] : ''}`}>
      {drawChildren(children, renderChild)}
    </div>
  );
}
