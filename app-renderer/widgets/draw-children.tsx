import { Fragment, type ReactNode } from 'react';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { RendererTools } from '../context/component-props.ts';

/** The look of the block around a child. */
export interface ChildBlock {
  readonly className?: string | undefined;
  readonly style?: React.CSSProperties | undefined;
}

const PLAIN: ChildBlock = {};

/**
 * Draws the children of a container in order, each in a block of its own. Behaviour nodes draw nothing in place and get
 * no block. `blockOf` gives a block its look, by the child and its place among those that have one, or null for none.
 */
export function drawChildren(
  children: readonly ComponentNode[] | undefined,
  renderChild: RendererTools['renderChild'],
  blockOf: (child: ComponentNode, place: number) => ChildBlock | null = () => PLAIN,
): ReactNode {
  let place = 0;
  return children?.map((child, index) => {
    const key = child.id ?? index;
    const block = isBehaviorNode(child) ? null : blockOf(child, place++);
    if (!block) return <Fragment key={key}>{renderChild(child)}</Fragment>;
    // A child that its condition hides leaves no gap behind.
    return (
      <div key={key} className={`empty:hidden ${block.className ?? ''}`} style={block.style}>
        {renderChild(child)}
      </div>
    );
  });
}
