import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { readList } from '#app-renderer/values/data-source.ts';
import { NoData } from '#app-renderer/widgets/no-data.tsx';
import { isPlainRecord, ownField } from '#base/records.ts';
import { toDisplayText, toNumber } from '#platform/dsl/expression/values.ts';
import { useRovingFocus } from '#platform/ui-kit/hooks/use-roving-focus.ts';
import { interpolateHexColor } from './color-scale.ts';

type MatrixNode = ComponentRendererProps<'Matrix'>['node'];

const GAPS = { none: 0, sm: 2, md: 6 };

export function MatrixComponent({ node, evalCtx, dispatch }: ComponentRendererProps<'Matrix'>): ReactNode {
  const { gap = 'sm', square, showValues, onCellClick } = node;
  const roving = useRovingFocus<HTMLDivElement>();
  const rows = readList(node.source, evalCtx).map((row): unknown[] => (Array.isArray(row) ? row : [row]));
  const columnCount = rows.reduce((longest, row) => Math.max(longest, row.length), 0);
  if (columnCount === 0) return <NoData source={node.source} evalCtx={evalCtx} className="p-6" />;

  const cellClasses = `flex items-center justify-center overflow-hidden rounded-[2px] border border-border/60 text-foreground text-xs ${square ? 'aspect-square' : 'min-h-[24px]'}`;
  const renderCell = (cell: unknown, row: number, col: number) => {
    const { value, label } = readCell(cell, node);
    const color = cell === undefined ? undefined : cellColor(value, node);
    const style = color ? { backgroundColor: color, color: textColorOn(color) } : undefined;
    const content = showValues && <span className="truncate px-0.5">{label}</span>;
    if (!onCellClick) {
      return (
        <div key={col} style={style} className={cellClasses}>
          {content}
        </div>
      );
    }
    return (
      <button
        key={col}
        type="button"
        tabIndex={-1}
        // Only what is visible: a game may keep the hidden side of a card in `value`.
        aria-label={`${row + 1}, ${col + 1}${showValues && label ? `: ${label}` : ''}`}
        onClick={() => dispatch(onCellClick, { ...evalCtx, this: { row, col, value } })}
        style={style}
        className={`${cellClasses} cursor-pointer outline-ring -outline-offset-2 hover:outline-2`}
      >
        {content}
      </button>
    );
  };
  return (
    <div className="overflow-x-auto">
      <div
        {...roving}
        className="grid"
        style={{ gridTemplateColumns: `repeat(${columnCount}, minmax(24px, 1fr))`, gap: GAPS[gap] }}
      >
        {rows.map((cells, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: cells are identified by position
          <div key={row} className="contents">
            {Array.from({ length: columnCount }, (_, col) => renderCell(cells[col], row, col))}
          </div>
        ))}
      </div>
    </div>
  );
}

function readCell(cell: unknown, { valueField, labelField }: MatrixNode): { value: unknown; label: string } {
  const fieldOr = (field: string | undefined, fallback: unknown) =>
    field && isPlainRecord(cell) ? ownField(cell, field) : fallback;
  const value = fieldOr(valueField, cell);
  return { value, label: toDisplayText(fieldOr(labelField, value)) };
}

function cellColor(value: unknown, { colorMode, colors, scale }: MatrixNode): string | undefined {
  if (colorMode === 'categorical') return ownField(colors, toDisplayText(value));
  const number = toNumber(value);
  if (colorMode !== 'scale' || !scale || !Number.isFinite(number)) return undefined;
  return interpolateHexColor(scale.from, scale.to, scale.min, scale.max, number);
}

/**
 * Black or white on a solid colour, and the theme's text colour on a translucent tint. Decided in CSS, since the colour
 * may use style variables. Mixing weighs by alpha, so a fully transparent `blackOrWhite` leaves only the theme's
 * colour.
 */
function textColorOn(color: string): string {
  // Above a luminance of 0.18, black has the better contrast.
  const white = 'round(0.68 - y)';
  const blackOrWhite = `color(from ${color} xyz calc(0.9505 * ${white}) ${white} calc(1.089 * ${white}) / round(alpha - 0.15))`;
  return `rgb(from color-mix(in srgb, ${blackOrWhite} 99%, hsl(var(--foreground))) r g b / 1)`;
}
