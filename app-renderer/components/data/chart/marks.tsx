import type { ReactNode } from 'react';
import type { PieLabelRenderProps } from 'recharts';
import { clamp } from '#base/clamp.ts';
import { type Candle, formatPercent } from './chart-data.ts';

const PALETTE_SIZE = 8;

export const seriesColor = (index: number): string => `hsl(var(--chart-${(index % PALETTE_SIZE) + 1}))`;

export const candleColor = ({ o, c }: Candle): string => (c >= o ? 'hsl(160 84% 39%)' : 'hsl(0 84% 60%)');

/** The box of the bar from the candle's high to its low, in pixels. */
interface CandleShapeProps {
  readonly x?: number;
  readonly y?: number;
  readonly width?: number;
  readonly height?: number;
  readonly payload?: Candle;
}

export function CandleShape({ x, y, width = 0, height, payload: candle }: CandleShapeProps): ReactNode {
  if (x === undefined || y === undefined || height === undefined || !candle || width <= 0) return null;
  const { o, h, l, c } = candle;
  const pixelOf = (value: number) => (h === l ? y : y + ((h - value) / (h - l)) * height);
  const center = x + width / 2;
  const top = pixelOf(Math.max(o, c));
  const bodyWidth = clamp(width * 0.7, 2, 12);
  const bodyHeight = Math.max(1, pixelOf(Math.min(o, c)) - top);
  const color = candleColor(candle);
  return (
    <g>
      <line x1={center} x2={center} y1={y} y2={y + height} stroke={color} />
      <rect x={center - bodyWidth / 2} y={top} width={bodyWidth} height={bodyHeight} rx={1} fill={color} />
    </g>
  );
}

/** Thinner slices have no room for a label. */
const MIN_LABELLED_FRACTION = 0.06;
/** The same for small rings, in pixels along and across: "100%" is wider than the others. */
const minLabelledSize = (text: string): number => (text.length > 3 ? 32 : 24);

export function PieSliceLabel({
  cx,
  cy,
  midAngle,
  innerRadius,
  outerRadius,
  percent = 0,
}: PieLabelRenderProps): ReactNode {
  const radius = (innerRadius + outerRadius) / 2;
  const angle = (-Number(midAngle) * Math.PI) / 180;
  const x = cx + radius * Math.cos(angle);
  const y = cy + radius * Math.sin(angle);
  if (![x, y, percent].every(Number.isFinite) || percent < MIN_LABELLED_FRACTION) return null;
  const text = formatPercent(percent);
  if (Math.min(2 * Math.PI * radius * percent, outerRadius - innerRadius) < minLabelledSize(text)) return null;
  return (
    <text x={x} y={y} fill="#fff" fontSize={11} fontWeight={600} textAnchor="middle" dominantBaseline="central">
      {text}
    </text>
  );
}
