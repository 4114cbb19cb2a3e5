// Everything that needs the chart library, which is loaded with this module when an app first shows a chart.
import { memo, type ReactElement, type ReactNode } from 'react';
import {
  Bar,
  BarChart,
  CartesianGrid,
  getNiceTickValues,
  Legend,
  Line,
  LineChart,
  Pie,
  PieChart,
  ResponsiveContainer,
  Tooltip,
  XAxis,
  YAxis,
} from 'recharts';
import { cutWithEllipsis } from '#app-renderer/values/cut-with-ellipsis.ts';
import { type Candle, formatChartNumber, type SeriesData, type SeriesRow } from './chart-data.ts';
import { ChartTooltip, type Slice } from './chart-tooltip.tsx';
import { CandleShape, PieSliceLabel, seriesColor } from './marks.tsx';

type PlotData =
  | ({ readonly variant: 'bar' | 'line' | 'pie' } & SeriesData)
  | { readonly variant: 'candlestick'; readonly rows: readonly Candle[] };

interface PlotProps {
  readonly data: PlotData;
  readonly height: number;
  /** Of a donut, in percent of the space for its radius. */
  readonly innerRadius: string;
  readonly title: string | undefined;
  readonly xLabel: string | undefined;
  readonly yLabel: string | undefined;
}

const AXIS_COLOR = 'hsl(var(--muted-foreground))';
const GRID_COLOR = 'hsl(var(--border))';
const AXIS_TEXT = { fontSize: 12, fill: AXIS_COLOR };
const AXIS = { tick: AXIS_TEXT, tickLine: false, axisLine: false, tickMargin: 8 };
const BAND_CURSOR = { fill: AXIS_COLOR, fillOpacity: 0.08, stroke: 'none' };
const LINE_CURSOR = { stroke: GRID_COLOR, strokeWidth: 1 };

// SVG text has no ellipsis: the library drops a tick label that doesn't fit, and clips an axis label at both ends.
const MAX_TICK_LENGTH = 16;
const MAX_Y_LABEL_LENGTH = 28;

/** Keeps tick labels of that length clear of the axis label, also in a wide font. */
const yAxisWidth = (length: number): number => Math.max(44, 7.5 * length + 14);

/** Evenly spaced round values that cover all numbers. */
const ticksFor = (numbers: readonly number[]): number[] =>
  getNiceTickValues([numbers.reduce((a, b) => Math.min(a, b)), numbers.reduce((a, b) => Math.max(a, b))], 5);

const stepOf = ([first = 0, second = 1]: readonly number[]): number => second - first;

/** Memoized, since each render of the library takes 20 ms or more. */
export const Plot = memo(function Plot(props: PlotProps): ReactNode {
  const { data, height } = props;
  return (
    <ResponsiveContainer
      // The library measures tick labels in the font of the page, not of the app, and places them too near the edge.
      className="[&_.recharts-surface]:overflow-visible"
      width="100%"
      height="100%"
      initialDimension={{ width: 0, height }}
    >
      {data.variant === 'pie' ? donutChart(data, props) : cartesianChart(props)}
    </ResponsiveContainer>
  );
});

function cartesianChart({ data, title, xLabel, yLabel }: PlotProps): ReactElement {
  const isLine = data.variant === 'line';
  const Chart = isLine ? LineChart : BarChart;
  const ticks = ticksFor(
    data.variant === 'candlestick'
      ? data.rows.flatMap(({ range }) => range)
      : [0, ...data.rows.flatMap(({ values }) => [...values.values()])],
  );
  const step = stepOf(ticks);
  const longestTick = Math.max(...ticks.map(tick => formatChartNumber(tick, step).length));
  return (
    <Chart<Candle | SeriesRow>
      data={data.rows}
      aria-label={title}
      margin={{ top: 8, right: 8, left: yLabel ? 8 : 0, bottom: xLabel ? 16 : 0 }}
    >
      <CartesianGrid vertical={false} stroke={GRID_COLOR} strokeOpacity={0.6} />
      <XAxis
        {...AXIS}
        minTickGap={16}
        // Categories go by index: with a `dataKey` the library finds them by label, and labels may repeat.
        tickFormatter={index => cutWithEllipsis(data.rows[index]?.x ?? '', MAX_TICK_LENGTH)}
        {...(xLabel && { label: { ...AXIS_TEXT, value: xLabel, position: 'insideBottom', offset: -8 } })}
      />
      <YAxis
        {...AXIS}
        width={yAxisWidth(longestTick)}
        ticks={ticks}
        domain={[Math.min(...ticks), Math.max(...ticks)]}
        tickFormatter={tick => formatChartNumber(tick, step)}
        {...(yLabel && {
          label: {
            ...AXIS_TEXT,
            value: cutWithEllipsis(yLabel, MAX_Y_LABEL_LENGTH),
            position: 'insideLeft',
            // In the margin, clear of the tick labels.
            offset: -2,
            angle: -90,
            style: { textAnchor: 'middle' },
          },
        })}
      />
      <Tooltip content={<ChartTooltip kind={data.variant} step={step} />} cursor={isLine ? LINE_CURSOR : BAND_CURSOR} />
      {data.variant === 'candlestick' ? (
        <Bar dataKey="range" shape={<CandleShape />} maxBarSize={18} isAnimationActive={false} />
      ) : (
        <>
          {data.seriesKeys.length > 1 && legend}
          {data.seriesKeys.map((name, index) =>
            isLine ? lineSeries(name, index, isSingle(name, data.rows)) : barSeries(name, index),
          )}
        </>
      )}
    </Chart>
  );
}

const valueIn = (series: string) => (row: SeriesRow) => row.values.get(series);

const barSeries = (name: string, index: number) => (
  <Bar
    key={name}
    name={name}
    dataKey={valueIn(name)}
    fill={seriesColor(index)}
    radius={[4, 4, 0, 0]}
    maxBarSize={48}
    isAnimationActive={false}
  />
);

/** A line needs two points, so a single one is drawn as a dot. */
const isSingle = (series: string, rows: readonly SeriesRow[]): boolean =>
  rows.filter(({ values }) => values.has(series)).length === 1;

const lineSeries = (name: string, index: number, dot: boolean) => (
  <Line
    key={name}
    dot={dot}
    name={name}
    dataKey={valueIn(name)}
    type="monotone"
    stroke={seriesColor(index)}
    strokeWidth={2}
    activeDot={{ r: 4, strokeWidth: 0 }}
    connectNulls
    isAnimationActive={false}
  />
);

/** The outline would cover all of a thinner slice. */
const MIN_OUTLINED_FRACTION = 0.02;

function donutChart({ rows, seriesKeys: [series = 'y'] }: SeriesData, { title, innerRadius }: PlotProps): ReactElement {
  const total = rows.reduce((sum, row) => sum + (row.values.get(series) ?? 0), 0);
  const slices = rows.map(({ x, values }, index): Slice => {
    const value = values.get(series) ?? 0;
    const fraction = value / total;
    return {
      name: x,
      value,
      fill: seriesColor(index),
      fraction,
      strokeWidth: fraction < MIN_OUTLINED_FRACTION ? 0 : 2,
    };
  });
  return (
    <PieChart aria-label={title} margin={{ top: 8, right: 8, bottom: 8, left: 8 }}>
      <Tooltip
        content={<ChartTooltip kind="pie" step={stepOf(ticksFor([0, ...slices.map(({ value }) => value)]))} />}
      />
      {legend}
      <Pie
        data={slices}
        dataKey="value"
        nameKey="name"
        innerRadius={innerRadius}
        outerRadius="80%"
        stroke="hsl(var(--background))"
        labelLine={false}
        label={props => <PieSliceLabel {...props} />}
        rootTabIndex={-1}
        isAnimationActive={false}
      />
    </PieChart>
  );
}

const legend = (
  <Legend
    iconType="circle"
    iconSize={8}
    // The library's default is alphabetical order.
    itemSorter={null}
    // `bottom` keeps it clear of the x axis label. Many names scroll instead of squeezing the plot away.
    wrapperStyle={{ bottom: 0, fontSize: 12, paddingTop: 8, maxHeight: '35%', overflowY: 'auto' }}
    formatter={name => (
      <span className="inline-block max-w-36 truncate align-bottom text-muted-foreground">{name}</span>
    )}
  />
);
