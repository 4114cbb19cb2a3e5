import type { ReactNode } from 'react';
import type { TooltipContentProps } from 'recharts';
import { type Candle, formatChartNumber, formatPercent, type SeriesRow } from './chart-data.ts';
import { candleColor } from './marks.tsx';

export interface Slice {
  readonly name: string;
  readonly value: number;
  readonly fill: string;
  readonly strokeWidth: number;
  readonly fraction: number;
}

/** The library adds its tooltip state to the element's own props. */
interface ChartTooltipProps extends Partial<Pick<TooltipContentProps, 'active' | 'payload'>> {
  readonly kind: 'bar' | 'line' | 'pie' | 'candlestick';
  /** The distance between two ticks, which decides how precise the values are. */
  readonly step: number;
}

export function ChartTooltip({ kind, step, active, payload: entries = [] }: ChartTooltipProps): ReactNode {
  const [first] = entries;
  if (!active || !first) return null;
  return (
    <div
      role="status"
      className={`flex max-w-64 flex-col gap-1 rounded-md border border-border bg-background px-3 py-2 text-foreground text-xs shadow-md ${kind === 'pie' ? '' : 'min-w-[8rem]'}`}
    >
      {kind === 'pie' && <SliceLine {...(first.payload as Slice)} step={step} />}
      {kind === 'candlestick' && <CandleLines {...(first.payload as Candle)} step={step} />}
      {(kind === 'bar' || kind === 'line') && (
        <>
          <p className="font-medium">{(first.payload as SeriesRow).x}</p>
          {entries.map(({ name, color, value }) => (
            <ValueLine key={name} color={color} name={name} value={formatChartNumber(value, step)} />
          ))}
        </>
      )}
    </div>
  );
}

const LINE = 'flex items-center gap-2';

type WithStep = Pick<ChartTooltipProps, 'step'>;

function SliceLine({ name, value, fill, fraction, step }: Slice & WithStep): ReactNode {
  return (
    <p className={LINE}>
      <Dot color={fill} />
      <span className="min-w-0 font-medium">{name}</span>
      <span className="ml-auto shrink-0 pl-2 text-muted-foreground tabular-nums">
        {formatChartNumber(value, step)} · {formatPercent(fraction)}
      </span>
    </p>
  );
}

function CandleLines({ step, ...candle }: Candle & WithStep): ReactNode {
  return (
    <>
      <p className={`${LINE} font-medium`}>
        <Dot color={candleColor(candle)} />
        {candle.x}
      </p>
      {(['o', 'h', 'l', 'c'] as const).map(field => (
        <ValueLine key={field} name={field.toUpperCase()} value={formatChartNumber(candle[field], step)} />
      ))}
    </>
  );
}

interface ValueLineProps {
  readonly color?: string | undefined;
  readonly name: ReactNode;
  readonly value: string;
}

function ValueLine({ color, name, value }: ValueLineProps): ReactNode {
  return (
    <p className={LINE}>
      {color && <Dot color={color} />}
      <span className="truncate text-muted-foreground">{name}</span>
      <span className="ml-auto shrink-0 pl-2 font-medium tabular-nums">{value}</span>
    </p>
  );
}

function Dot({ color }: { readonly color: string }): ReactNode {
  return <span className="size-2 shrink-0 rounded-full" style={{ backgroundColor: color }} />;
}
