import { type ReactNode, useId } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { FLOAT_ANCHOR, FLOAT_SCOPE } from '#app-renderer/widgets/floating.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

const SIDES = {
  top: 'bottom-[anchor(top)] left-[anchor(center)] mb-[0.375rem] -translate-x-1/2',
  bottom: 'top-[anchor(bottom)] left-[anchor(center)] mt-[0.375rem] -translate-x-1/2',
  left: 'top-[anchor(center)] right-[anchor(left)] mr-[0.375rem] -translate-y-1/2',
  right: 'top-[anchor(center)] left-[anchor(right)] ml-[0.375rem] -translate-y-1/2',
};

export function TooltipComponent({ node, interpolate, renderChild }: ComponentRendererProps<'Tooltip'>): ReactNode {
  const { side = 'top', content, children } = node;
  const id = useId();
  return (
    <div
      // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users reach the tip by focusing its trigger
      tabIndex={0}
      aria-describedby={id}
      className={`group/tooltip inline-flex max-w-full items-center gap-2 rounded-sm ${FLOAT_SCOPE} ${FLOAT_ANCHOR}`}
    >
      {renderChildren(children, renderChild, () => ({ className: 'min-w-0' }))}
      <span
        role="tooltip"
        id={id}
        className={`pointer-events-none fixed z-50 hidden whitespace-nowrap rounded bg-foreground px-2 py-1 text-background text-xs shadow-md [position-anchor:--anchor] group-focus-within/tooltip:block group-hover/tooltip:block ${SIDES[side]}`}
      >
        {interpolate(content)}
      </span>
    </div>
  );
}
