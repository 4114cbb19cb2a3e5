// The recurring blocks of previews, filled with a proposal's sample content.
import type { IconName } from '#platform/dsl/components/props.ts';
import {
  avatar,
  badge,
  button,
  buttonRow,
  card,
  cluster,
  column,
  grid,
  heading,
  icon,
  type Nodes,
  type Props,
  previewNode,
  type Size,
  spread,
  text,
  twoLines,
} from './nodes.ts';
import { avatarInitial, type Content, distinctTags, type Item } from './sample-data.ts';

/**
 * A template string that reads the `items` key of session state. Tables and lists bound to it show
 * those rows, so the state must hold them; passing other content to the block does not change
 * them.
 */
export const ITEMS = '{{ state.items }}';

// Titles

export const plainTitle = ({ title }: Content) => heading(1, title);

/**
 * Still a level 1 heading like the plain title; only the size differs.
 */
export const displayTitle = ({ title }: Content) => heading(1, title, 'display');

/**
 * Given props replace the default instead of merging with it: passing a size of 'lead' also drops
 * the muted variant.
 */
export const subtitle = (content: Content, props: Omit<Props<'Text'>, 'content'> = { variant: 'muted' }): Nodes =>
  content.subtitle && text(content.subtitle, props);

export const intro = (content: Content): Nodes => [plainTitle(content), subtitle(content)];

/**
 * The check counts arguments, not visible nodes. Without it, a bar with no actions would carry an
 * empty row.
 */
export const titleBar = (content: Content, ...actions: Nodes[]) =>
  spread(column('sm', intro(content)), actions.length > 0 && cluster(actions));

// Controls

export const primary = (content: Content, size?: Size) => button(content.primaryAction, 'primary', size);

/**
 * An absent or empty label gives a falsy value that `flatten` skips, so callers need no check of
 * their own.
 */
export const secondary = ({ secondaryAction }: Content, size?: Size): Nodes =>
  secondaryAction && button(secondaryAction, 'secondary', size);

export const primaryRow = (content: Content, size: Size = 'lg') => buttonRow(primary(content, size));

export const buttonPair = (content: Content, size?: Size) =>
  buttonRow(primary(content, size), secondary(content, size));

/**
 * Always gives a label, falling back to the primary action when the secondary one is missing or
 * empty.
 */
export const otherAction = (content: Content): string => content.secondaryAction || content.primaryAction;

/**
 * No placeholder means no input at all. Extra props come last and can override the placeholder.
 */
export const input = ({ inputPlaceholder }: Content, props?: Props<'TextInput'>): Nodes =>
  inputPlaceholder && previewNode('TextInput', { placeholder: inputPlaceholder, ...props });

/**
 * Unlike `input`, this is rendered even without a placeholder; the prop is then left out.
 */
export const textarea = (placeholder: string | undefined, rows?: number) =>
  previewNode('Textarea', { placeholder: placeholder || undefined, rows });

export const chips = (options: string[]) => previewNode('RadioGroup', { variant: 'chips', options });

/**
 * Shows up to four tags as filters, and nothing for fewer than two.
 */
export function tagChips(content: Content): Nodes {
  const tags = distinctTags(content);
  // More tagged items than distinct tags means that a tag recurs: "New", "New", "Sale" gives 3 >
  // 2. Recurring tags count as categories even with digits, while "$4" and "$6", used once each,
  // do not.
  const hasRepeats = content.items.filter(item => item.tag).length > tags.length;
  // Tags that are all different and hold digits are values, such as prices, not categories.
  const areCategories = hasRepeats || !tags.some(tag => /\d/.test(tag));
  return tags.length >= 2 && areCategories && chips(tags.slice(0, 4));
}

/**
 * Less strict than `tagChips`: digits do not rule a tag out, and the options are not cut to four.
 */
export function tagSelect(content: Content): Nodes {
  const options = distinctTags(content);
  return options.length >= 2 && previewNode('Select', { options });
}

// Stats

export const stats = (content: Content, isFirstLarge = false) =>
  (content.stats ?? []).map((stat, index) =>
    previewNode('Stat', { ...stat, size: isFirstLarge && index === 0 ? 'lg' : undefined }),
  );

/**
 * Undefined without stats, so callers can supply a replacement with `??` or let it be skipped.
 */
export const firstStat = (content: Content) => stats(content, true)[0];

export const otherStats = (content: Content) => stats(content).slice(1);

/**
 * One column per stat, so the guard also prevents a grid of zero columns.
 */
export const statGrid = (content: Content, gap: Size, isFirstLarge = false): Nodes =>
  !!content.stats?.length && grid(content.stats.length, gap, stats(content, isFirstLarge));

/**
 * Without a count, `slice` runs to the end and all stats are shown.
 */
export const statRow = (content: Content, gap: Size = 'md', count?: number): Nodes =>
  !!content.stats?.length && previewNode('Row', { gap }, stats(content).slice(0, count));

/** One line per stat, behind the icon of its position. */
export const statFacts = (content: Content, icons: readonly IconName[], tone: 'muted' | 'primary'): Nodes =>
  content.stats?.map(({ label, value }, index) =>
    cluster(icon(icons[index] ?? 'info', tone), text(`${label} ${value}`)),
  );

// Items

/** Card props that highlight the first of a list. */
export const highlightFirst = (index: number): Props<'Card'> => (index === 0 ? { tone: 'primary' } : {});

/**
 * An empty detail becomes undefined so that the card has no description prop.
 */
export const titled = ({ title, detail }: Item): Props<'Card'> => ({ title, description: detail || undefined });

/**
 * Props come after the item's own values and can override its title or description. An untagged
 * item has no badge.
 */
export const itemCard = (item: Item, props: Props<'Card'> = {}, ...children: Nodes[]) =>
  card({ ...titled(item), ...props }, badge(item.tag), children);

export const itemCards = ({ items }: Content, isFirstHighlighted = false) =>
  items.map((item, index) => itemCard(item, isFirstHighlighted ? highlightFirst(index) : {}));

export const itemLines = ({ title, detail }: Item) => twoLines(title, detail);

export const itemAvatar = (name: string | undefined, index: number) => avatar(avatarInitial(name, index), 'sm');

/**
 * The badge sits in a row of its own, so each line has two children even when the item has no tag.
 * Without a count, every item is listed.
 */
export const buildPreviewItemRows = ({ items }: Content, count?: number) =>
  items.slice(0, count).map(item => spread(itemLines(item), cluster(badge(item.tag))));

/**
 * The content supplies only the label of the title column; the rows come from state. The other
 * columns have blank labels, and passing just 'tag' for the fields leaves out the detail.
 */
export function itemsTable(content: Content, density?: 'compact', fields = ['detail', 'tag']) {
  const columns = [{ field: 'title', label: content.listTitle ?? '' }, ...fields.map(field => ({ field, label: '' }))];
  return previewNode('Table', { source: ITEMS, columns, density });
}

/**
 * Placeholders for the current list entry, so they make sense only inside a template given to
 * `itemList`.
 */
export const BOUND_ITEM = { title: '{{ this.title }}', description: '{{ this.detail }}' };

/**
 * The template is passed as the list's children and stands for every entry, instead of one node
 * being built per item.
 */
export const itemList = (props: Omit<Props<'List'>, 'source'>, template: Nodes) =>
  previewNode('List', { source: ITEMS, ...props }, template);

/** The template of a list of covers; with an aspect, the picture takes the place of the description. */
export const coverCard = (imageAspect?: Props<'Card'>['imageAspect']) =>
  card({ ...(imageAspect ? { title: BOUND_ITEM.title } : BOUND_ITEM), image: '{{ this.cover }}', imageAspect });

/**
 * Returns plain label objects, not nodes, for at most three items.
 */
export const suggestions = ({ items }: Content) => items.slice(0, 3).map(item => ({ label: item.title }));
