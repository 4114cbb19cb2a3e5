// Templates of the archetypes for working through records: workspace, dashboard, inbox.
import {
  buildPreviewItemRows,
  buttonPair,
  firstStat,
  highlightFirst,
  input,
  intro,
  itemAvatar,
  itemCard,
  itemsTable,
  otherStats,
  primary,
  primaryRow,
  secondary,
  statGrid,
  subtitle,
  tagChips,
  tagSelect,
  textarea,
  titleBar,
  titled,
} from '../blocks/content-blocks.ts';
import {
  badge,
  buttonRow,
  card,
  chart,
  cluster,
  column,
  DIVIDER,
  endRow,
  flatten,
  ghostButton,
  grid,
  heading,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  splitRow,
  spread,
  text,
} from '../blocks/nodes.ts';
import { type Content, firstItem, type Item, itemGroups, listLabel, truncateByWidth } from '../blocks/sample-data.ts';
import { type Template, type Templates, titleHeading } from './template.ts';

/**
 * The search input is left out without a placeholder, and the chips when the tags do not suit as
 * filters, so the second row may hold either, both or neither.
 */
const workHeader = (content: Content): Nodes => [
  spread(column('sm', intro(content)), buttonRow(secondary(content, 'sm'), primary(content, 'sm'))),
  cluster(input(content), tagChips(content)),
];

/**
 * Needs the context because the design decides whether the title has display size.
 */
const dashboardHeader: Template = (content, context) => [
  spread(titleHeading(content, context), primaryRow(content, 'sm')),
  subtitle(content),
];

/**
 * `cardBody` supplies what goes below an item's title and detail. Its index counts within the
 * lane, not over all items, so it starts again from 0 in each one.
 */
function board(content: Content, cardBody: (item: Item, index: number) => Nodes): Nodes {
  // The blank stands in for a missing title because `spread` needs two children to push the count
  // to the right edge.
  const lanes = itemGroups(content).map(({ title, items }) =>
    column(
      'sm',
      spread(muted(title || ' '), badge(String(items.length))),
      items.map((item, index) => card(titled(item), cardBody(item, index))),
    ),
  );
  // One column per group keeps all lanes side by side.
  return grid(lanes.length, 'sm', lanes);
}

/**
 * The first item is the subject of the heading, while the messages are drawn from the first three
 * items, including their titles as message text.
 */
function thread(content: Content): Nodes {
  const first = firstItem(content);
  // The second message is muted to set it apart from its neighbours. An item without a detail
  // shows its title in the sender line as well.
  const messages = content.items
    .slice(0, 3)
    .map((item, index) =>
      card(
        index === 1 ? { tone: 'muted' } : {},
        cluster(itemAvatar(item.detail, index), muted(truncateByWidth(item.detail || item.title, 30))),
        text(item.title),
      ),
    );
  const reply = card(
    {},
    textarea(content.inputPlaceholder, 3),
    endRow(secondary(content, 'sm'), primary(content, 'sm')),
  );
  // Flattening comes first so that the length counts real nodes. The raw array always has two
  // entries, even when both are absent, and the fallback to the subtitle would never apply.
  const facts = flatten([
    content.stats?.map(({ label, value }) => spread(muted(label), text(value))),
    tagSelect(content),
  ]);
  // The messages and the reply share one column so that the row has exactly two panes for its two
  // weights.
  return [
    spread(
      column('sm', heading(1, first.title), cluster(badge(first.tag), muted(content.title))),
      buttonRow(secondary(content, 'sm')),
    ),
    splitRow(
      [3, 1],
      'md',
      column('sm', messages, reply),
      card({ title: content.listTitle }, facts.length > 0 ? facts : subtitle(content)),
    ),
  ];
}

/**
 * Tables here read their rows from session state through `itemsTable`, while cards and lanes are
 * built from the content directly. Without stats, 'dashboard:tiles' opens with a card bearing the
 * title, and the chart card of 'dashboard:metrics' takes the title as its label.
 */
export const WORK_TEMPLATES: Templates = {
  'workspace:table': content => [workHeader(content), statGrid(content, 'sm'), itemsTable(content, 'compact')],
  'workspace:board': content => [workHeader(content), board(content, () => ghostButton('→'))],
  'workspace:split': content => [
    workHeader(content),
    splitRow(
      [2, 3],
      'md',
      itemsTable(content, 'compact', ['tag']),
      itemCard(firstItem(content), {}, DIVIDER, subtitle(content), buttonPair(content, 'sm')),
    ),
  ],

  'dashboard:metrics': (content, context) => [
    dashboardHeader(content, context),
    statGrid(content, 'md', true),
    card({ title: content.stats?.[0]?.label ?? content.title }, chart('line')),
    splitRow(
      [2, 1],
      'md',
      card({ title: listLabel(content) }, itemsTable(content, 'compact')),
      card({ title: content.formTitle || content.primaryAction }, input(content), buttonPair(content, 'sm')),
    ),
  ],
  'dashboard:tiles': (content, context) => [
    dashboardHeader(content, context),
    grid(
      3,
      'md',
      firstStat(content) ?? card({ tone: 'primary', title: content.title }),
      otherStats(content),
      card({ title: listLabel(content) }, chart('bar')),
      card({}, buildPreviewItemRows(content, 3)),
    ),
  ],
  'dashboard:report': (content, context) => [
    dashboardHeader(content, context),
    content.items.slice(0, 3).map(({ title, detail }, index) => {
      // Items and stats are paired by position, so the second item goes with the second stat.
      const stat = content.stats?.[index];
      // The first section has a chart whether or not there are stats. A later one without a
      // matching stat has only its text.
      const figure = index === 0 ? chart('line') : stat && previewNode('Stat', { ...stat, size: 'lg' });
      return [plainSection(title, figure, detail && muted(detail)), index < 2 && DIVIDER];
    }),
  ],

  'inbox:triage': content => {
    // The item opened in the message pane; the list highlights its first card to match.
    const { title, detail } = firstItem(content);
    // `muted` requires a string, hence the fallback for a missing detail.
    const list = content.items.map((item, index) =>
      card({ title: item.title, ...highlightFirst(index) }, spread(muted(item.detail ?? ''), badge(item.tag))),
    );
    const sender = cluster(itemAvatar(detail, 0), detail && muted(detail));
    // The empty props replace the muted default of `subtitle`, so the message body has the normal
    // text style.
    const message = card(
      { title },
      sender,
      subtitle(content, {}),
      textarea(content.inputPlaceholder, 3),
      buttonPair(content, 'sm'),
    );
    // List and message are one node each, matching the two weights.
    return [titleBar(content), tagChips(content), splitRow([2, 3], 'md', column('sm', list), message)];
  },
  'inbox:board': content => [
    titleBar(content),
    board(content, (item, index) => spread(itemAvatar(item.detail, index), ghostButton('→'))),
  ],
  'inbox:thread': thread,
};
