import { Fragment, type ReactNode } from 'react';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { RendererTools } from '../context/component-props.ts';

/** The styling of a child's wrapper element. */
export interface ChildBlock {
  readonly className?: string | undefined;
  readonly style?: React.CSSProperties | undefined;
  /** Whether the place of a child that `showIf` hides stays empty, as in a grid. */
  readonly keepsPlace?: boolean | undefined;
}

const PLAIN: ChildBlock = {};

export const isOverlay = ({ type }: ComponentNode): boolean => type === 'Modal' || type === 'CommandPalette';

/** Whether a child may leave an empty place in a grid or row when `showIf` hides it. Overlays never have a place. */
export const leavesPlace = (child: ComponentNode): boolean => Boolean(child.showIf) && !isOverlay(child);

/** A child that renders nothing, such as a closed Modal, takes no space. In the Builder's preview its probe remains. */
const HIDE_IF_EMPTY = 'empty:hidden has-[>[data-kivo-probe]:only-child]:hidden';

/**
 * Renders a container's children, each in a wrapper `div`. Behaviour nodes take no space and get no wrapper. `blockOf`
 * styles a wrapper from the child and its index among the non-behaviour children; null omits the wrapper.
 */
export function renderChildren(
  children: readonly ComponentNode[] | undefined,
  renderChild: RendererTools['renderChild'],
  blockOf: (child: ComponentNode, position: number) => ChildBlock | null = () => PLAIN,
): ReactNode {
  let position = 0;
  return children?.map((child, index) => {
    const key = child.id ?? index;
    const block = isBehaviorNode(child) ? null : blockOf(child, position++);
    if (!block) return <Fragment key={key}>{renderChild(child)}</Fragment>;
    const hide = block.keepsPlace && leavesPlace(child) ? '' : HIDE_IF_EMPTY;
    return (
      <div key={key} className={`${hide} ${block.className ?? ''}`} style={block.style}>
        {renderChild(child)}
      </div>
    );
  });
}
