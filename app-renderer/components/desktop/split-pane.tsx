import { Fragment, type ReactNode, useRef } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useUiState } from '#app-renderer/context/ui-state.ts';
import { clamp } from '#base/clamp.ts';
import { useResize } from './use-resize.ts';

/** The `::before` widens the 1 px separator's hit area. */
const AXES = {
  x: { box: 'flex-row w-fill h-full', separator: 'w-px cursor-col-resize before:-inset-x-1 before:inset-y-0' },
  y: { box: 'flex-col w-fill h-full min-h-80', separator: 'h-px cursor-row-resize before:-inset-y-1 before:inset-x-0' },
};

/** Narrower panes, for example at 200% zoom, would show one letter per line. They overflow and scroll instead. */
const READABLE_WIDTH = 200;

export function SplitPaneComponent({ node, renderChild }: ComponentRendererProps<'SplitPane'>): ReactNode {
  const { id, direction, minSize = 120, children } = node;
  const axis = direction === 'vertical' ? 'y' : 'x';
  const box = useRef<HTMLDivElement>(null);
  const [sizes, setSizes] = useUiState<unknown>(id, 'sizes', node.sizes);
  const { value: weights, separatorProps } = useResize(normalizePaneWeights(sizes, children.length), dragged =>
    setSizes(dragged.map(weight => Math.round(weight * 1000) / 1000)),
  );
  const total = sum(weights);

  const beginResize = (index: number) => {
    const pxPerWeight = (box.current?.[axis === 'x' ? 'clientWidth' : 'clientHeight'] || 1) / total;
    const [before = 1, after = 1] = weights.slice(index - 1);
    const pair = before + after;
    const minWeight = minSize / pxPerWeight;
    return (distance: number) => {
      // Two panes smaller than one minimum would get a weight of zero or less.
      if (pair <= minWeight) return weights;
      const first = clamp(before + distance / pxPerWeight, minWeight, pair - minWeight);
      return weights.toSpliced(index - 1, 2, first, pair - first);
    };
  };

  // Flex items whose `flex-grow` values add up to less than 1 don't fill their container.
  const scale = Math.max(1, 1 / total);
  const minWidth = axis === 'x' ? Math.min(minSize, READABLE_WIDTH) : 0;
  return (
    <div ref={box} data-kivo-split-pane="" className={`flex ${AXES[axis].box}`}>
      {children.map((child, index) => (
        <Fragment key={child.id ?? index}>
          {index > 0 && (
            <div
              {...separatorProps(axis, () => beginResize(index))}
              {...{ 'aria-valuenow': Math.round((sum(weights.slice(0, index)) / total) * 100) }}
              className={`relative z-10 shrink-0 touch-none bg-border outline-offset-0 before:absolute hover:bg-primary/50 active:bg-primary ${AXES[axis].separator}`}
            />
          )}
          <div
            style={{ flexGrow: (weights[index] ?? 1) * scale, minWidth }}
            // The padding keeps `overflow` from clipping the frames and focus rings of fields.
            className="kivo-pane min-h-0 basis-0 overflow-auto p-1"
          >
            {renderChild(child)}
          </div>
        </Fragment>
      ))}
    </div>
  );
}

/** One positive weight for each pane. `sizes` comes from the session state, so it may be anything. */
export const normalizePaneWeights = (sizes: unknown, count: number): readonly number[] =>
  Array.from({ length: count }, (_, index) => {
    const size = Array.isArray(sizes) ? sizes[index] : undefined;
    return Number.isFinite(size) && size > 0 ? size : 1;
  });

const sum = (numbers: readonly number[]): number => numbers.reduce((total, each) => total + each, 0);
