// Templates of the archetypes that show the user's progress: account, tracker, learning, game.
import {
  BOUND_ITEM,
  buildPreviewItemRows,
  buttonPair,
  firstStat,
  intro,
  itemCard,
  itemCards,
  itemLines,
  itemList,
  otherAction,
  otherStats,
  plainTitle,
  primary,
  primaryRow,
  secondary,
  statGrid,
  statRow,
  stats,
  subtitle,
  tagSelect,
  titled,
} from '../blocks/content-blocks.ts';
import {
  badge,
  button,
  buttonRow,
  card,
  chart,
  cluster,
  column,
  DIVIDER,
  fitRow,
  ghostButton,
  grid,
  heading,
  icon,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  progress,
  section,
  smallButton,
  splitRow,
  spread,
  text,
  twoLines,
} from '../blocks/nodes.ts';
import { type Content, cycle, firstItem, type Item, table, truncateByWidth } from '../blocks/sample-data.ts';
import { designedIntro, heatMatrix, type Template, type Templates, titleHeading } from './template.ts';

/** The lesson that the sample learner has reached. */
const CURRENT_LESSON = 1;

const numberInput = (c: Content) => previewNode('NumberInput', { placeholder: c.inputPlaceholder || undefined });

const streakValue = (row: number, column: number): number => {
  if (column >= 14) return 2 + ((row + column) % 3);
  return (5 * row + 3 * column) % 7 === 0 ? 0 : (row + 2 * column) % 5;
};

function pathStep(c: Content, item: Item, index: number): Nodes {
  if (index === CURRENT_LESSON) return card({ ...titled(item), tone: 'primary' }, progress(35), primaryRow(c));
  return index < CURRENT_LESSON
    ? spread(cluster(icon('check', 'primary'), itemLines(item)), badge(item.tag, 'success'))
    : spread(cluster(icon('book'), twoLines(item.title, item.detail, true)), badge(item.tag));
}

function outlineEntry({ title }: Item, index: number): Nodes {
  const label = truncateByWidth(title, 22);
  const entry =
    index === CURRENT_LESSON
      ? [icon('arrow-right', 'primary'), text(label)]
      : [index < CURRENT_LESSON ? icon('check', 'primary') : icon('book'), muted(label)];
  return fitRow({ gap: 'sm', align: 'center', wrap: false }, entry);
}

/** Also the template of "game:board". */
export const defaultTemplate: Template = (c, context) => [
  designedIntro(c, context),
  splitRow([2, 1], 'md', grid(3, 'sm', itemCards(c, true)), column('md', stats(c, true), buttonPair(c, 'lg'))),
];

export const PROGRESS_TEMPLATES: Templates = {
  'account:balance': c => [
    plainTitle(c),
    firstStat(c) ?? subtitle(c),
    buttonPair(c, 'lg'),
    otherStats(c).length > 0 && grid(2, 'md', otherStats(c)),
    section(c.listTitle, buildPreviewItemRows(c)),
  ],
  'account:budgets': c => {
    const budgets = c.items.map((item, index) => {
      const spent = cycle([45, 80, 104, 30, 65, 90], index);
      return itemCard(item, {}, progress(spent, 100, spent > 100 ? 'destructive' : undefined), ghostButton('+'));
    });
    return [plainTitle(c), statRow(c, 'md', 2) || subtitle(c), grid(3, 'md', budgets), buttonPair(c, 'lg')];
  },
  'account:calendar': (c, { palette }) => [
    plainTitle(c),
    firstStat(c) ?? subtitle(c),
    heatMatrix(palette, { showValues: true }),
    section(c.listTitle, buildPreviewItemRows(c, 3)),
    primaryRow(c),
  ],

  'tracker:log': c => {
    const [first, second] = c.stats ?? [];
    const latest =
      first && previewNode('Stat', { ...first, size: 'lg', hint: second && `${second.label} ${second.value}` });
    return [
      intro(c),
      card({ tone: 'primary' }, cluster(numberInput(c), tagSelect(c), primary(c, 'md'))),
      card({ title: first ? undefined : c.listTitle }, latest, chart('line')),
      plainSection(c.listTitle, buildPreviewItemRows(c, 4)),
    ];
  },
  'tracker:streak': (c, context) => [
    designedIntro(c, context),
    statGrid(c, 'md', true),
    card(
      {},
      heatMatrix(context.palette, { source: context.provide('streak', table(7, 16, streakValue)) }),
      primaryRow(c),
    ),
    plainSection(undefined, buildPreviewItemRows(c, 3)),
  ],
  'tracker:goals': c => {
    const goals = c.items.slice(0, 4).map(({ title, detail }, index) => {
      const done = cycle([72, 45, 100, 30], index);
      return card(
        {},
        spread(text(title), detail && muted(detail)),
        progress(done, 100, done >= 100 ? 'success' : undefined),
      );
    });
    return [
      intro(c),
      splitRow(
        [2, 1],
        'md',
        column('sm', goals),
        card({ title: c.formTitle }, numberInput(c), primaryRow(c, 'md'), stats(c)),
      ),
    ];
  },

  'learning:path': c => [
    intro(c),
    progress(38),
    statRow(c),
    column(
      'sm',
      c.items.map((item, index) => pathStep(c, item, index)),
    ),
  ],
  'learning:lesson': c => {
    const { title, detail } = c.items[CURRENT_LESSON] ?? firstItem(c);
    const answers = previewNode('RadioGroup', {
      options: c.items.slice(0, 3).map(item => truncateByWidth(item.title, 28)),
    });
    const lesson = [
      heading(2, title),
      detail && text(detail, { size: 'md' }),
      card({ title: c.formTitle }, answers, buttonRow(smallButton(otherAction(c)))),
      spread(ghostButton('←'), primary(c, 'lg')),
    ];
    return [
      intro(c),
      splitRow(
        [1, 3],
        'lg',
        card({ tone: 'muted', title: c.listTitle }, c.items.map(outlineEntry)),
        column('md', lesson),
      ),
    ];
  },
  'learning:cards': c => {
    const { title, detail } = firstItem(c);
    const front = [heading(1, title, 'display'), detail && text(detail, { size: 'lg', variant: 'muted' })];
    return [
      spread(plainTitle(c), badge(`1 / ${c.items.length}`)),
      progress(1, c.items.length),
      card({ tone: 'primary' }, front, DIVIDER, buttonRow(secondary(c, 'lg'), primary(c, 'lg'))),
      statRow(c),
      plainSection(
        c.listTitle,
        itemList({ layout: 'rail', columns: 4 }, card({ ...BOUND_ITEM, description: '{{ this.tag }}' })),
      ),
    ];
  },

  'game:board': defaultTemplate,
  'game:arena': (c, context) => [
    titleHeading(c, context),
    firstStat(c),
    grid(3, 'sm', itemCards(c, true)),
    buttonPair(c, 'lg'),
  ],
  'game:quiz': c => [
    plainTitle(c),
    progress(1, 5),
    card(
      {},
      heading(2, c.subtitle || c.title),
      grid(
        2,
        'sm',
        c.items.slice(0, 4).map(({ title }) => button(title, 'secondary', 'lg')),
      ),
    ),
    statRow(c),
  ],
};
