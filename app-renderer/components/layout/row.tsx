import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import { STACK_GAPS } from './column.tsx';

const JUSTIFY = { start: 'justify-start', center: 'justify-center', end: 'justify-end', between: 'justify-between' };
const ALIGN = { stretch: 'items-stretch', start: 'items-start', center: 'items-center', end: 'items-end' };

/** The place of a hidden child counts for `justify`, but has no width and needs no gap of its own. */
const WITHOUT_GAP = { sm: 'empty:-me-2', md: 'empty:-me-4', lg: 'empty:-me-6' };

export function RowComponent({ node, renderChild }: ComponentRendererProps<'Row'>): ReactNode {
  const { gap = 'md', fit = 'stretch', justify = 'start', align = 'stretch', wrap = true, weights, children } = node;
  const weightedBlock = (index: number) => ({
    className: 'min-w-[min(200px,100%)] basis-0',
    style: { flexGrow: weights?.[index] ?? 1 },
    keepsPlace: true,
  });
  const hook = children.every(child => child.type === 'Button' || isBehaviorNode(child)) ? 'kivo-row--buttons' : '';
  return (
    <div className={`${hook} flex ${wrap ? 'flex-wrap' : ''} ${STACK_GAPS[gap]} ${JUSTIFY[justify]} ${ALIGN[align]}`}>
      {renderChildren(children, renderChild, (_, index) =>
        fit === 'content' ? { className: `max-w-full ${WITHOUT_GAP[gap]}`, keepsPlace: true } : weightedBlock(index),
      )}
    </div>
  );
}
