/*
 * Lays out a card as a column of an optional cover, an optional heading and a body that fills the
 * remaining height. CardComponent divides the children with isBehaviorNode: the ordinary ones go
 * into the body, the behaviour nodes after it. The last ordinary child is passed to
 * isCardActionFooter, which decides whether an automatic top margin pushes it to the bottom.
 */
import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { InCardContext } from '#app-renderer/context/in-card.ts';
import { renderChildren } from '#app-renderer/widgets/render-children.tsx';
import { isBehaviorNode } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { CardImage } from './card-image.tsx';
import { MAX_HEIGHTS } from './column.tsx';

const TONES = {
  default: 'border-border bg-background',
  muted: 'border-transparent bg-muted/60',
  primary: 'border-primary/25 bg-primary/5',
};

export function CardComponent({ node, interpolate, renderChild }: ComponentRendererProps<'Card'>): ReactNode {
  // Only an undefined `image` omits the cover. An expression that yields an empty text still gets
  // one, generated from the title.
  const { tone = 'default', title, description, image, imageAspect = 'wide', maxHeight, children } = node;
  // Behaviour nodes are skipped, so one that follows a closing button does not keep that button
  // from being pinned.
  const last = children.findLast(child => !isBehaviorNode(child));
  return (
    <div
      className={`kivo-card kivo-card--${tone} flex h-full flex-col gap-3 rounded-lg border p-4 shadow-app ${TONES[tone]}`}
    >
      {image !== undefined && <CardImage image={interpolate(image)} title={interpolate(title)} aspect={imageAspect} />}
      {(title || description) && (
        <div className="kivo-card-head flex flex-col gap-0.5">
          {title && <h3 className="kivo-card-title font-semibold text-foreground text-sm">{interpolate(title)}</h3>}
          {description && <p className="kivo-card-desc text-muted-foreground text-xs">{interpolate(description)}</p>}
        </div>
      )}
      <div
        className={`kivo-card-body flex flex-1 flex-col gap-3 not-has-[>:not(:empty)]:hidden ${maxHeight ? MAX_HEIGHTS[maxHeight] : ''}`}
      >
        {renderChildren(
          children.filter(child => !isBehaviorNode(child)),
          child =>
            child.type === 'Stat' ? (
              <InCardContext value={true}>{renderChild(child)}</InCardContext>
            ) : (
              renderChild(child)
            ),
          child => ({ className: child === last && isCardActionFooter(child) ? 'mt-auto' : '' }),
        )}
      </div>
      {/* Outside the body, so that a ContextMenu covers the whole card. */}
      {renderChildren(children.filter(isBehaviorNode), renderChild)}
    </div>
  );
}

/** Trailing buttons and links are pinned to the card's bottom, so that they line up across a row of cards. */
export function isCardActionFooter(node: ComponentNode): boolean {
  if (node.type === 'Button' || node.type === 'Link') return true;
  if (node.type !== 'Row') return false;
  const visible = (node.children as ComponentNode[]).filter(child => !isBehaviorNode(child));
  // `every` holds for an empty list, so the length check is what stops a Row without visible
  // children from counting as a footer. Two Buttons qualify, a Button beside a Text does not.
  return visible.length > 0 && visible.every(child => child.type === 'Button' || child.type === 'Link');
}
