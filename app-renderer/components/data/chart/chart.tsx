import { type ReactNode, useMemo } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useStableList } from '#app-renderer/values/data-source.ts';
import { lazyModule, useLazyModule } from '#app-renderer/widgets/lazy-module.ts';
import { DATA_SURFACE, NoData } from '#app-renderer/widgets/no-data.tsx';
import { normalizeCandles, normalizeSeriesRows } from './chart-data.ts';
import type { PlotProps } from './plot.tsx';

const plotModule = lazyModule('Chart', () => import('./plot.tsx'));

const HEIGHTS = { sm: 180, md: 260, lg: 380 };

export function ChartComponent({ node, evalCtx }: ComponentRendererProps<'Chart'>): ReactNode {
  const { variant, title, xLabel, yLabel } = node;
  const points = useStableList(node.source, evalCtx);
  const data = useMemo(
    () =>
      variant === 'candlestick'
        ? { variant, rows: normalizeCandles(points) }
        : { variant, ...normalizeSeriesRows(points) },
    [variant, points],
  );
  const heading = title && <p className="mb-3 font-medium text-foreground text-sm tracking-tight">{title}</p>;
  if (data.rows.length === 0) return <NoData className="p-8">{heading}</NoData>;
  return (
    <div className={`${DATA_SURFACE} p-4`}>
      {heading}
      <PlotArea data={data} height={HEIGHTS[node.height ?? 'md']} title={title} xLabel={xLabel} yLabel={yLabel} />
    </div>
  );
}

function PlotArea(props: PlotProps): ReactNode {
  const module = useLazyModule(plotModule);
  return <div style={{ height: props.height }}>{module && <module.Plot {...props} />}</div>;
}
