import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import { STACK_GAPS } from './column.tsx';

const JUSTIFY = { start: 'justify-start', center: 'justify-center', end: 'justify-end', between: 'justify-between' };
const ALIGN = { stretch: 'items-stretch', start: 'items-start', center: 'items-center', end: 'items-end' };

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
        fit === 'content' ? { className: 'max-w-full', keepsPlace: true } : weightedBlock(index),
      )}
    </div>
  );
}
