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

/**
 * An empty placeholder becomes `undefined`, which leaves the prop unset.
 */
const numberInput = (content: Content) =>
  previewNode('NumberInput', { placeholder: content.inputPlaceholder || undefined });

/**
 * Gives a level from 0 to 4 for a cell of the 7 by 16 table, by arithmetic alone, so that the
 * preview looks the same on every render.
 */
const streakValue = (row: number, column: number): number => {
  // The last two columns stay between 2 and 4, so the current streak has no gaps: row 0, column 14
  // gives 2 + 2 = 4.
  if (column >= 14) return 2 + ((row + column) % 3);
  // Earlier cells may be empty. Row 0, column 0 is a multiple of 7 and gives 0; row 1, column 1
  // has 8 % 7 = 1 and so gives 3 % 5 = 3. The second remainder can be 0 as well, as in row 1,
  // column 2.
  return (5 * row + 3 * column) % 7 === 0 ? 0 : (row + 2 * column) % 5;
};

/**
 * The position relative to `CURRENT_LESSON` decides the look: index 0 is done, index 1 is open and
 * later ones are still ahead.
 */
function pathStep(content: Content, item: Item, index: number): Nodes {
  // Only the current step is a full card with progress and buttons; the others stay single rows.
  if (index === CURRENT_LESSON) return card({ ...titled(item), tone: 'primary' }, progress(35), primaryRow(content));
  return index < CURRENT_LESSON
    ? spread(cluster(icon('check', 'primary'), itemLines(item)), badge(item.tag, 'success'))
    : spread(cluster(icon('book'), twoLines(item.title, item.detail, true)), badge(item.tag));
}

/**
 * Goes directly to `map`, so its parameters must remain item and index in this order.
 */
function outlineEntry({ title }: Item, index: number): Nodes {
  // Cut short because the outline has just a quarter of the row.
  const label = truncateByWidth(title, 22);
  // Uses the same three states and icons as `pathStep`, except for the arrow at the current
  // lesson, whose label is also not muted.
  const entry =
    index === CURRENT_LESSON
      ? [icon('arrow-right', 'primary'), text(label)]
      : [index < CURRENT_LESSON ? icon('check', 'primary') : icon('book'), muted(label)];
  // Wrapping is off so that the icon stays beside its label in the narrow column.
  return fitRow({ gap: 'sm', align: 'center', wrap: false }, entry);
}

/** Also the template of "game:board". */
export const defaultTemplate: Template = (content, context) => [
  designedIntro(content, context),
  splitRow(
    [2, 1],
    'md',
    grid(3, 'sm', itemCards(content, true)),
    column('md', stats(content, true), buttonPair(content, 'lg')),
  ),
];

/**
 * The fallbacks differ on purpose: `firstStat` is followed by `??`, while `statRow` in the budgets
 * uses `||`, which also replaces other falsy results. In the balance view the grid is dropped when
 * there are no stats beyond the first.
 */
export const PROGRESS_TEMPLATES: Templates = {
  'account:balance': content => [
    plainTitle(content),
    firstStat(content) ?? subtitle(content),
    buttonPair(content, 'lg'),
    otherStats(content).length > 0 && grid(2, 'md', otherStats(content)),
    section(content.listTitle, buildPreviewItemRows(content)),
  ],
  'account:budgets': content => {
    // Spending is a sample percentage chosen by position, not read from the item.
    const budgets = content.items.map((item, index) => {
      // The third value, 104, is over the limit, so that the preview shows an overspent budget
      // too.
      const spent = cycle([45, 80, 104, 30, 65, 90], index);
      // Only a value above 100 gets the destructive tone; exactly 100 would still look normal.
      return itemCard(item, {}, progress(spent, 100, spent > 100 ? 'destructive' : undefined), ghostButton('+'));
    });
    return [
      plainTitle(content),
      statRow(content, 'md', 2) || subtitle(content),
      grid(3, 'md', budgets),
      buttonPair(content, 'lg'),
    ];
  },
  'account:calendar': (content, { palette }) => [
    plainTitle(content),
    firstStat(content) ?? subtitle(content),
    heatMatrix(palette, { showValues: true }),
    section(content.listTitle, buildPreviewItemRows(content, 3)),
    primaryRow(content),
  ],

  'tracker:log': content => {
    // Missing stats act as an empty list, which leaves both names undefined.
    const [first, second] = content.stats ?? [];
    // The second stat is folded into the hint of the first as "label value". With no first stat,
    // `latest` is undefined and the card holds just the chart.
    const latest =
      first && previewNode('Stat', { ...first, size: 'lg', hint: second && `${second.label} ${second.value}` });
    // The card needs its own title only when no stat heads it, hence the list title in that case.
    return [
      intro(content),
      card({ tone: 'primary' }, cluster(numberInput(content), tagSelect(content), primary(content, 'md'))),
      card({ title: first ? undefined : content.listTitle }, latest, chart('line')),
      plainSection(content.listTitle, buildPreviewItemRows(content, 4)),
    ];
  },
  'tracker:streak': (content, context) => [
    designedIntro(content, context),
    statGrid(content, 'md', true),
    card(
      {},
      heatMatrix(context.palette, { source: context.provide('streak', table(7, 16, streakValue)) }),
      primaryRow(content),
    ),
    plainSection(undefined, buildPreviewItemRows(content, 3)),
  ],
  'tracker:goals': content => {
    // At most four goals, matching the four sample values, so each value is used once.
    const goals = content.items.slice(0, 4).map(({ title, detail }, index) => {
      // The third goal reaches 100 and so shows the success tone; the others keep the default.
      const done = cycle([72, 45, 100, 30], index);
      return card(
        {},
        spread(text(title), detail && muted(detail)),
        progress(done, 100, done >= 100 ? 'success' : undefined),
      );
    });
    return [
      intro(content),
      splitRow(
        [2, 1],
        'md',
        column('sm', goals),
        card({ title: content.formTitle }, numberInput(content), primaryRow(content, 'md'), stats(content)),
      ),
    ];
  },

  'learning:path': content => [
    intro(content),
    progress(38),
    statRow(content),
    column(
      'sm',
      content.items.map((item, index) => pathStep(content, item, index)),
    ),
  ],
  'learning:lesson': content => {
    // Opens the lesson that the outline marks as current. With fewer than two items there is none
    // at that index, so the first item is used.
    const { title, detail } = content.items[CURRENT_LESSON] ?? firstItem(content);
    // The answers are the titles of the first three items, cut to a width of 28 so that each
    // option stays short.
    const answers = previewNode('RadioGroup', {
      options: content.items.slice(0, 3).map(item => truncateByWidth(item.title, 28)),
    });
    const lesson = [
      heading(2, title),
      detail && text(detail, { size: 'md' }),
      card({ title: content.formTitle }, answers, buttonRow(smallButton(otherAction(content)))),
      spread(ghostButton('←'), primary(content, 'lg')),
    ];
    // The outline and the lesson share a row at one to three, and both depend on `CURRENT_LESSON`,
    // so the marked entry and the opened text agree.
    return [
      intro(content),
      splitRow(
        [1, 3],
        'lg',
        card({ tone: 'muted', title: content.listTitle }, content.items.map(outlineEntry)),
        column('md', lesson),
      ),
    ];
  },
  'learning:cards': content => {
    // The first item is the card being studied, which is why the counter and the progress below
    // both start at 1.
    const { title, detail } = firstItem(content);
    const front = [heading(1, title, 'display'), detail && text(detail, { size: 'lg', variant: 'muted' })];
    // With eight items the badge reads "1 / 8" and the bar stands at one eighth. In the rail, `{{
    // this.tag }}` is an ordinary string handed on as it is, not a JavaScript template, so it must
    // keep its single quotes and braces.
    return [
      spread(plainTitle(content), badge(`1 / ${content.items.length}`)),
      progress(1, content.items.length),
      card({ tone: 'primary' }, front, DIVIDER, buttonRow(secondary(content, 'lg'), primary(content, 'lg'))),
      statRow(content),
      plainSection(
        content.listTitle,
        itemList({ layout: 'rail', columns: 4 }, card({ ...BOUND_ITEM, description: '{{ this.tag }}' })),
      ),
    ];
  },

  'game:board': defaultTemplate,
  'game:arena': (content, context) => [
    titleHeading(content, context),
    firstStat(content),
    grid(3, 'sm', itemCards(content, true)),
    buttonPair(content, 'lg'),
  ],
  'game:quiz': content => [
    plainTitle(content),
    progress(1, 5),
    card(
      {},
      heading(2, content.subtitle || content.title),
      grid(
        2,
        'sm',
        content.items.slice(0, 4).map(({ title }) => button(title, 'secondary', 'lg')),
      ),
    ),
    statRow(content),
  ],
};
