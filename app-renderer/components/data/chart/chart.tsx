import { type ReactNode, useMemo } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useStableList } from '#app-renderer/values/data-source.ts';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';
import { DATA_SURFACE, NoData } from '#app-renderer/widgets/no-data.tsx';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { normalizeCandles, normalizeSeriesRows } from './chart-data.ts';
import { SketchPlot, toSketch } from './sketch-plot.tsx';

const plotModule = lazyModule('Chart', () => import('./plot.tsx'));

const HEIGHTS = { sm: 180, md: 260, lg: 380 };

export function ChartComponent({ node, evalCtx }: ComponentRendererProps<'Chart'>): ReactNode {
  const { variant, title, xLabel, yLabel } = node;
  const height = HEIGHTS[node.height ?? 'md'];
  const isThumbnail = useRuntime().mode === 'static-preview';
  const points = useStableList(node.source, evalCtx);
  const data = useMemo(
    () =>
      variant === 'candlestick'
        ? { variant, rows: normalizeCandles(points) }
        : { variant, ...normalizeSeriesRows(points) },
    [variant, points],
  );
  const sketch = isThumbnail && data.variant !== 'candlestick' && !xLabel && !yLabel && toSketch(variant, data);
  // Also while there is no data yet, so that the library and the data load in parallel.
  const module = useLazyModule(plotModule, !sketch);
  // An animation would re-render a thumbnail on every frame.
  const isAnimationActive = isThumbnail ? false : 'auto';
  const heading = title && <p className="mb-3 font-medium text-foreground text-sm tracking-tight">{title}</p>;
  if (data.rows.length === 0) {
    return (
      <NoData source={node.source} evalCtx={evalCtx} className="p-8">
        {heading}
      </NoData>
    );
  }
  return (
    <div className={`${DATA_SURFACE} w-fill p-4`}>
      {heading}
      <div style={{ height }}>
        {sketch && <SketchPlot {...sketch} />}
        {module && <module.Plot {...{ data, height, title, xLabel, yLabel }} isAnimationActive={isAnimationActive} />}
      </div>
    </div>
  );
}
