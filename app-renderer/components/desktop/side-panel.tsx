import { ChevronLeft, ChevronRight } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { clamp } from '#base/clamp.ts';
import { useResize } from './use-resize.ts';

export type Side = 'left' | 'right';

/** The classes and chevrons that differ between the two sides. "Inner" is the edge that faces the content. */
const SIDES = {
  left: { border: 'border-r', edge: '-right-[3px]', corner: 'self-end', Outward: ChevronLeft, Inward: ChevronRight },
  right: { border: 'border-l', edge: '-left-[3px]', corner: 'self-start', Outward: ChevronRight, Inward: ChevronLeft },
};

interface ResizableSidePanelProps {
  readonly side: Side;
  /** Shown as given; only resizing clamps it to `min` and `max`. */
  readonly width: number;
  readonly min: number;
  readonly max: number;
  readonly onCommit: (width: number) => void;
  /** Without it the panel has no collapse button. */
  readonly collapseLabel?: string | undefined;
  readonly onCollapse?: (() => void) | undefined;
  readonly collapseRef?: Ref<HTMLButtonElement> | undefined;
  readonly children: ReactNode;
}

export function ResizableSidePanel(props: ResizableSidePanelProps): ReactNode {
  const { side, min, max, collapseLabel, children } = props;
  const { border, edge, corner, Outward } = SIDES[side];
  const { value: width, separatorProps } = useResize(props.width, props.onCommit);
  const begin = () => (distance: number) => clamp(width + (side === 'left' ? distance : -distance), min, max);
  return (
    <div
      data-kivo-side-panel={side}
      style={{ width }}
      className={`group/panel relative flex shrink-0 flex-col bg-muted/40 ${border}`}
    >
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto overflow-x-hidden">{children}</div>
      {collapseLabel && (
        // In a row of its own, since the app's content fills the rest.
        <button
          ref={props.collapseRef}
          type="button"
          title={collapseLabel}
          aria-label={collapseLabel}
          onClick={props.onCollapse}
          className={`m-1.5 grid size-7 shrink-0 place-items-center rounded text-muted-foreground opacity-0 hover:bg-muted hover:text-foreground focus-visible:opacity-100 group-hover/panel:opacity-100 ${corner}`}
        >
          <Outward size={16} aria-hidden="true" />
        </button>
      )}
      <div
        {...separatorProps('x', begin)}
        {...{ 'aria-valuenow': Math.round(width), 'aria-valuemin': min, 'aria-valuemax': max }}
        className={`absolute inset-y-0 z-10 w-[6px] cursor-col-resize touch-none -outline-offset-2 hover:bg-primary/30 active:bg-primary/50 ${edge}`}
      />
    </div>
  );
}

interface CollapsedPanelRailProps {
  readonly side: Side;
  readonly label: string;
  readonly onClick: () => void;
  readonly ref?: Ref<HTMLButtonElement> | undefined;
}

export function CollapsedPanelRail({ side, label, onClick, ref }: CollapsedPanelRailProps): ReactNode {
  const { border, Inward } = SIDES[side];
  return (
    <button
      ref={ref}
      type="button"
      title={label}
      aria-label={label}
      onClick={onClick}
      className={`grid w-[20px] shrink-0 place-items-center bg-muted/40 text-muted-foreground -outline-offset-2 hover:bg-muted hover:text-foreground ${border}`}
    >
      <Inward size={13} aria-hidden="true" />
    </button>
  );
}
