import { type ReactNode, useId } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { FLOAT_ANCHOR, FLOAT_SCOPE, FLOATING } from '#app-renderer/widgets/floating.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';

const SIDES = {
  top: '[position-area:top]',
  bottom: '[position-area:bottom]',
  left: '[position-area:left]',
  right: '[position-area:right]',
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
        className={`${FLOATING} pointer-events-none m-1.5 hidden w-max max-w-80 whitespace-normal rounded bg-foreground px-2 py-1 text-background text-xs shadow-md group-focus-within/tooltip:block group-hover/tooltip:block ${SIDES[side]}`}
      >
        {interpolate(content)}
      </span>
    </div>
  );
}
