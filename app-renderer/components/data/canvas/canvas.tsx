import { type ComponentProps, type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { readList } from '#app-renderer/values/data-source.ts';
import { clamp } from '#base/clamp.ts';
import { renderCanvasShape } from './shapes.tsx';

interface Cell {
  readonly col: number;
  readonly row: number;
}

/** The steps in which the keyboard's cursor crosses a canvas that has no grid. */
const CURSOR_GRID = { cols: 21, rows: 21 };

const ARROW_STEPS: Readonly<Record<string, Cell>> = {
  ArrowLeft: { col: -1, row: 0 },
  ArrowRight: { col: 1, row: 0 },
  ArrowUp: { col: 0, row: -1 },
  ArrowDown: { col: 0, row: 1 },
};

export function CanvasComponent({ node, evalCtx, dispatch }: ComponentRendererProps<'Canvas'>): ReactNode {
  const { width = 100, height = 100, background, grid, onClick } = node;
  const { cols, rows } = grid ?? CURSOR_GRID;
  const t = useTranslations('runtime.canvas');
  // Set only when the canvas was reached by keyboard: after a mouse click, a game's keys must not also click.
  const [cursor, setCursor] = useState<Cell>();

  const clampCell = (col: number, row: number): Cell => ({
    col: clamp(Math.floor(col), 0, cols - 1),
    row: clamp(Math.floor(row), 0, rows - 1),
  });
  /** Takes fractions of the width and the height. */
  const clickAt = (xFraction: number, yFraction: number) => {
    const point = {
      x: xFraction * width,
      y: yFraction * height,
      ...(grid && clampCell(xFraction * cols, yFraction * rows)),
    };
    dispatch(onClick, { ...evalCtx, this: point });
  };
  const clickable: ComponentProps<'svg'> = {
    role: 'application',
    'aria-label': t('keyboardHint'),
    tabIndex: 0,
    cursor: 'pointer',
    onClick({ currentTarget, clientX, clientY }) {
      const box = currentTarget.getBoundingClientRect();
      if (box.width > 0 && box.height > 0) clickAt((clientX - box.left) / box.width, (clientY - box.top) / box.height);
    },
    onFocus: event => event.currentTarget.matches(':focus-visible') && setCursor(clampCell(cols / 2, rows / 2)),
    onBlur: () => setCursor(undefined),
    onKeyDown(event) {
      const step = ARROW_STEPS[event.key];
      if (!cursor || !(step || event.key === 'Enter' || event.key === ' ')) return;
      event.preventDefault();
      if (step) setCursor(clampCell(cursor.col + step.col, cursor.row + step.row));
      else clickAt((cursor.col + 0.5) / cols, (cursor.row + 0.5) / rows);
    },
  };

  return (
    // The border is on a wrapper, so that the surface's box is exactly the drawing space. Its height leaves room for a
    // heading and buttons in the window, unless that would make it smaller than the document wants it.
    <div
      style={{ maxWidth: `calc(max(${width}px, 70cqh * ${width / height}) + 2px)` }}
      className={`mx-auto w-full overflow-hidden rounded-lg border border-border ${cursor ? 'outline-2 outline-ring' : ''}`}
    >
      {/* biome-ignore lint/a11y/noSvgWithoutTitle: a document has no way to describe its drawing */}
      <svg
        viewBox={`0 0 ${width} ${height}`}
        style={{ backgroundColor: background }}
        className="block w-full select-none outline-none"
        {...(onClick && clickable)}
      >
        {readList(node.source, evalCtx).map(renderCanvasShape)}
        {cursor && (
          <rect
            x={(cursor.col * width) / cols}
            y={(cursor.row * height) / rows}
            width={width / cols}
            height={height / rows}
            vectorEffect="non-scaling-stroke"
            className="fill-ring/20 stroke-2 stroke-ring"
          />
        )}
      </svg>
    </div>
  );
}
