// Typed shorthands for the component nodes of generated previews. Nodes are plain values; `assignNodeIds` numbers them.
import type { ComponentType, NodeOf } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { IconName } from '#platform/dsl/components/props.ts';

/** As in JSX: lists are flattened, and optional content that is absent or empty is skipped. */
export type Nodes = ComponentNode | readonly Nodes[] | undefined | false | '';

/**
 * The type and children are left out because `previewNode` takes them as separate arguments.
 */
export type Props<Type extends ComponentType> = Omit<NodeOf<Type>, 'type' | 'children'>;
export type Size = 'sm' | 'md' | 'lg';

/**
 * Keeps the order at any depth: [a, false, [b, [c]]] becomes [a, b, c].
 */
export function flatten(nodes: Nodes): ComponentNode[] {
  // Must come first, because the `in` operator below throws on a string or other primitive.
  if (!nodes) return [];
  // A `type` key marks a single node; anything else left at this point is a list.
  return 'type' in nodes ? [nodes] : nodes.flatMap(flatten);
}

/** Props with the value undefined are left out. */
export function previewNode<Type extends ComponentType>(
  type: Type,
  props: Props<Type>,
  children?: Nodes,
): ComponentNode {
  // Only undefined is removed. False, 0 and empty strings are kept, so callers turn an empty title
  // or placeholder into undefined themselves.
  const defined = Object.entries(props).filter(([, value]) => value !== undefined);
  // Omitting the children leaves the key out, while an empty list gives an empty `children` array.
  // The layout helpers collect theirs as rest arguments, so their nodes always have the key.
  return { type, ...Object.fromEntries(defined), ...(children !== undefined && { children: flatten(children) }) };
}

// Layout

export const column = (gap: Size, ...children: Nodes[]) => previewNode('Column', { gap }, children);

/**
 * The column count is not derived from the children; callers that want a single row pass the
 * number of entries.
 */
export const grid = (columns: number, gap: Size, ...children: Nodes[]) =>
  previewNode('Grid', { columns, gap }, children);

export const card = (props: Props<'Card'>, ...children: Nodes[]) => previewNode('Card', props, children);

/**
 * Weights pair with panes by position after flattening. A pane made of several nodes must be
 * wrapped in a `column`, and an absent pane would shift the later ones to other weights.
 */
export const splitRow = (weights: number[], gap: Size, ...panes: Nodes[]) =>
  previewNode('Row', { weights, gap }, panes);

/** A row whose children keep their natural width. */
export const fitRow = (props: Props<'Row'>, ...children: Nodes[]) =>
  previewNode('Row', { fit: 'content', ...props }, children);

/**
 * Passes its children on as one nested list, which `previewNode` flattens.
 */
export const cluster = (...children: Nodes[]) => fitRow({ gap: 'sm', align: 'center' }, children);

/**
 * Spare width goes between the children, so two of them end up at opposite edges.
 */
export const spread = (...children: Nodes[]) => fitRow({ justify: 'between', align: 'center' }, children);

export const buttonRow = (...buttons: Nodes[]) => fitRow({ gap: 'sm' }, buttons);

export const endRow = (...children: Nodes[]) => fitRow({ justify: 'end', gap: 'sm' }, children);

/**
 * An empty title counts as none, which lets callers pass optional content straight through.
 */
export const section = (title: string | undefined, ...children: Nodes[]) =>
  previewNode('Section', { title: title || undefined }, children);

export const plainSection = (title: string | undefined, ...children: Nodes[]) =>
  previewNode('Section', { title: title || undefined, variant: 'plain' }, children);

export const bandSection = (title: string | undefined, ...children: Nodes[]) =>
  previewNode('Section', { title: title || undefined, variant: 'band' }, children);

/**
 * Shared by all templates; `assignNodeIds` copies it wherever it appears, so each divider gets its
 * own id.
 */
export const DIVIDER = previewNode('Divider', {});

/**
 * Three rows get two dividers. The count goes by entries, so a row that is itself absent would
 * still bring its divider.
 */
export const withDividers = (rows: readonly Nodes[]): Nodes => rows.map((row, index) => [index > 0 && DIVIDER, row]);

// Content

export const heading = (level: 1 | 2 | 3, content: string, size?: 'display') =>
  previewNode('Heading', { level, content, size });

/**
 * The content is a separate argument, and its type is excluded from the props so that it cannot be
 * given twice.
 */
export const text = (content: string, props?: Omit<Props<'Text'>, 'content'>) =>
  previewNode('Text', { content, ...props });

export const muted = (content: string) => text(content, { variant: 'muted' });

/**
 * The flag affects the first line only; the second is muted in either case and skipped when empty.
 */
export const twoLines = (first: string, second: string | undefined, isMuted = false) =>
  column('sm', isMuted ? muted(first) : text(first), second && muted(second));

/**
 * Callers can pass an optional tag unchecked, since no label means no badge. Counts are passed as
 * strings, so "0" is still shown.
 */
export const badge = (label: string | undefined, variant?: 'success'): Nodes =>
  label && previewNode('Badge', { label, variant });

/**
 * The size is fixed at 'sm'; a larger icon has to be built with `previewNode` directly.
 */
export const icon = (name: IconName, tone: 'muted' | 'primary' = 'muted') =>
  previewNode('Icon', { name, size: 'sm', tone });

export const avatar = (fallback: string, size?: Size) => previewNode('Avatar', { fallback, size });

export const progress = (value: number, max = 100, variant?: Props<'Progress'>['variant']) =>
  previewNode('Progress', { value, max, variant });

/**
 * Unless given another source, the chart reads the `trend` key of session state, which must then
 * be present.
 */
export const chart = (variant: 'line' | 'bar', source = '{{ state.trend }}') =>
  previewNode('Chart', { variant, source, height: 'sm' });

/**
 * An omitted variant or size is left out of the node rather than set to a default here.
 */
export const button = (label: string, variant?: Props<'Button'>['variant'], size?: Size) =>
  previewNode('Button', { label, variant, size });

export const ghostButton = (label: string) => button(label, 'ghost', 'sm');

export const smallButton = (label: string) => button(label, 'secondary', 'sm');
