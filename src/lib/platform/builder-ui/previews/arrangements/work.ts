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

const workHeader = (c: Content): Nodes => [
  spread(column('sm', intro(c)), buttonRow(secondary(c, 'sm'), primary(c, 'sm'))),
  cluster(input(c), tagChips(c)),
];

const dashboardHeader: Template = (c, context) => [spread(titleHeading(c, context), primaryRow(c, 'sm')), subtitle(c)];

function board(c: Content, cardBody: (item: Item, index: number) => Nodes): Nodes {
  const lanes = itemGroups(c).map(({ title, items }) =>
    column(
      'sm',
      spread(muted(title || ' '), badge(String(items.length))),
      items.map((item, index) => card(titled(item), cardBody(item, index))),
    ),
  );
  return grid(lanes.length, 'sm', lanes);
}

function thread(c: Content): Nodes {
  const first = firstItem(c);
  const messages = c.items
    .slice(0, 3)
    .map((item, index) =>
      card(
        index === 1 ? { tone: 'muted' } : {},
        cluster(itemAvatar(item.detail, index), muted(truncateByWidth(item.detail || item.title, 30))),
        text(item.title),
      ),
    );
  const reply = card({}, textarea(c.inputPlaceholder, 3), endRow(secondary(c, 'sm'), primary(c, 'sm')));
  const facts = flatten([c.stats?.map(({ label, value }) => spread(muted(label), text(value))), tagSelect(c)]);
  return [
    spread(
      column('sm', heading(1, first.title), cluster(badge(first.tag), muted(c.title))),
      buttonRow(secondary(c, 'sm')),
    ),
    splitRow(
      [3, 1],
      'md',
      column('sm', messages, reply),
      card({ title: c.listTitle }, facts.length > 0 ? facts : subtitle(c)),
    ),
  ];
}

export const WORK_TEMPLATES: Templates = {
  'workspace:table': c => [workHeader(c), statGrid(c, 'sm'), itemsTable(c, 'compact')],
  'workspace:board': c => [workHeader(c), board(c, () => ghostButton('→'))],
  'workspace:split': c => [
    workHeader(c),
    splitRow(
      [2, 3],
      'md',
      itemsTable(c, 'compact', ['tag']),
      itemCard(firstItem(c), {}, DIVIDER, subtitle(c), buttonPair(c, 'sm')),
    ),
  ],

  'dashboard:metrics': (c, context) => [
    dashboardHeader(c, context),
    statGrid(c, 'md', true),
    card({ title: c.stats?.[0]?.label ?? c.title }, chart('line')),
    splitRow(
      [2, 1],
      'md',
      card({ title: listLabel(c) }, itemsTable(c, 'compact')),
      card({ title: c.formTitle || c.primaryAction }, input(c), buttonPair(c, 'sm')),
    ),
  ],
  'dashboard:tiles': (c, context) => [
    dashboardHeader(c, context),
    grid(
      3,
      'md',
      firstStat(c) ?? card({ tone: 'primary', title: c.title }),
      otherStats(c),
      card({ title: listLabel(c) }, chart('bar')),
      card({}, buildPreviewItemRows(c, 3)),
    ),
  ],
  'dashboard:report': (c, context) => [
    dashboardHeader(c, context),
    c.items.slice(0, 3).map(({ title, detail }, index) => {
      const stat = c.stats?.[index];
      const figure = index === 0 ? chart('line') : stat && previewNode('Stat', { ...stat, size: 'lg' });
      return [plainSection(title, figure, detail && muted(detail)), index < 2 && DIVIDER];
    }),
  ],

  'inbox:triage': c => {
    const { title, detail } = firstItem(c);
    const list = c.items.map((item, index) =>
      card({ title: item.title, ...highlightFirst(index) }, spread(muted(item.detail ?? ''), badge(item.tag))),
    );
    const sender = cluster(itemAvatar(detail, 0), detail && muted(detail));
    const message = card({ title }, sender, subtitle(c, {}), textarea(c.inputPlaceholder, 3), buttonPair(c, 'sm'));
    return [titleBar(c), tagChips(c), splitRow([2, 3], 'md', column('sm', list), message)];
  },
  'inbox:board': c => [
    titleBar(c),
    board(c, (item, index) => spread(itemAvatar(item.detail, index), ghostButton('→'))),
  ],
  'inbox:thread': thread,
};
