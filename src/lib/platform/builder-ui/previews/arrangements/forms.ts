// Templates of the archetypes built around the user's input: assistant, wizard, tool, collect.
import {
  buildPreviewItemRows,
  buttonPair,
  displayTitle,
  firstStat,
  highlightFirst,
  input,
  intro,
  itemCard,
  itemsTable,
  otherAction,
  primary,
  primaryRow,
  secondary,
  statFacts,
  statGrid,
  subtitle,
  suggestions,
  textarea,
} from '../blocks/content-blocks.ts';
import {
  avatar,
  button,
  buttonRow,
  card,
  chart,
  cluster,
  column,
  grid,
  heading,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  progress,
  section,
  smallButton,
  splitRow,
} from '../blocks/nodes.ts';
import { avatarInitial, type Content, cycle, listLabel, truncateByWidth } from '../blocks/sample-data.ts';
import { designedIntro, heatMatrix, type Templates, titleHeading } from './template.ts';

/**
 * Without `count`, `undefined` is passed on and `buildPreviewItemRows` decides how many rows to
 * show.
 */
const itemSection = (content: Content, count?: number) =>
  section(content.listTitle, buildPreviewItemRows(content, count));

/** Reads a stat such as "18 / 40". */
function signupProgress({ stats = [] }: Content): Nodes {
  // `exec` gives null for a stat that doesn't match, and `find(Boolean)` takes the first that
  // does. "18 / 40" yields the whole match, "18" and "40", and the leading comma skips the whole
  // match. With no stats or no match the empty array lets the defaults of 32 and 50 apply. Spaces
  // around the slash are optional.
  const [, taken = 32, places = 50] = stats.map(({ value }) => /(\d+)\s*\/\s*(\d+)/.exec(value)).find(Boolean) ?? [];
  // The captured groups are strings, hence `Number`. The lower bound of 1 keeps the total above
  // zero for a stat such as "0 / 0".
  return progress(Number(taken), Math.max(1, Number(places)));
}

/**
 * Two kinds of fallback occur in these templates and are not interchangeable. Text fields use
 * `||`, so an empty string counts as missing; for the chat placeholder it turns into `undefined`,
 * which leaves the prop unset. `firstStat` is followed by `??`, which replaces just null or
 * undefined with a heading or subtitle, so that the slot is not left bare. The wizard and survey
 * progress of 1 out of 3 is a fixed sample. Item counts passed to the row builders are limits that
 * keep side columns short.
 */
export const FORM_TEMPLATES: Templates = {
  'assistant:chat': content => [
    intro(content),
    previewNode('ChatPanel', {
      agent: 'main',
      height: 'md',
      placeholder: content.inputPlaceholder || undefined,
      suggestions: suggestions(content),
    }),
  ],
  'assistant:split': content => [
    intro(content),
    splitRow(
      [3, 2],
      'md',
      card(
        {},
        content.items.slice(0, 2).map(item => muted(item.title)),
        input(content),
        previewNode('Row', { justify: 'end' }, primary(content)),
      ),
      column(
        'sm',
        card({ title: listLabel(content) }, buildPreviewItemRows(content, 4)),
        buttonRow(secondary(content, 'sm')),
      ),
    ),
  ],
  'assistant:tasks': content => [
    intro(content),
    textarea(content.inputPlaceholder || content.primaryAction),
    grid(
      2,
      'md',
      content.items.slice(0, 4).map(item => itemCard(item, {}, button(content.primaryAction, undefined, 'sm'))),
    ),
    card({ tone: 'muted', title: content.formTitle || content.listTitle }, subtitle(content, {})),
  ],

  'wizard:steps': content => [
    intro(content),
    progress(1, 3),
    card({ title: content.formTitle }, firstStat(content), input(content), buttonPair(content, 'lg')),
    plainSection(content.listTitle, buildPreviewItemRows(content)),
  ],
  'wizard:summary': content => [
    intro(content),
    splitRow(
      [3, 2],
      'md',
      column('md', section(content.formTitle, input(content), input(content)), itemSection(content, 3)),
      card(
        { tone: 'muted', title: content.title },
        firstStat(content),
        buildPreviewItemRows(content, 2),
        primaryRow(content),
      ),
    ),
  ],
  'wizard:choose': content => {
    // At most three items are offered. `highlightFirst` gets the index so that one card can stand
    // out as the suggested choice.
    const choices = content.items
      .slice(0, 3)
      .map((item, index) => itemCard(item, highlightFirst(index), smallButton(otherAction(content))));
    // The column count follows the number of choices, so two items fill the row with two cards
    // instead of leaving a gap where a third would be.
    return [
      intro(content),
      grid(choices.length, 'md', choices),
      card({ title: content.formTitle }, input(content), primaryRow(content)),
    ];
  },

  'tool:focused': (content, context) => [
    designedIntro(content, context),
    card(
      { tone: 'primary' },
      firstStat(content),
      input(content),
      buttonRow(primary(content, 'lg'), secondary(content)),
    ),
    itemSection(content),
  ],
  'tool:split': (content, context) => [
    designedIntro(content, context),
    splitRow(
      [1, 1],
      'md',
      card({ title: content.formTitle }, input(content), primaryRow(content)),
      card({ tone: 'primary' }, firstStat(content) ?? heading(2, content.primaryAction)),
    ),
    itemSection(content),
  ],
  'tool:tracker': (content, context) => [
    titleHeading(content, context),
    firstStat(content) ?? subtitle(content),
    primaryRow(content),
    heatMatrix(context.palette, { square: true }),
    itemSection(content, 3),
  ],

  'collect:form': content => [
    intro(content),
    splitRow(
      [2, 3],
      'md',
      card(
        { title: content.formTitle || content.title },
        input(content),
        previewNode('DatePicker', {}),
        textarea(undefined, 2),
        primaryRow(content),
      ),
      column('md', statGrid(content, 'sm'), itemsTable(content, 'compact')),
    ),
  ],
  'collect:signup': content => [
    card(
      { tone: 'primary' },
      displayTitle(content),
      subtitle(content, { size: 'lg' }),
      statFacts(content, ['calendar', 'map-pin', 'tag'], 'primary'),
      signupProgress(content),
      primaryRow(content),
    ),
    plainSection(
      content.listTitle,
      cluster(content.items.map(({ title }, index) => avatar(avatarInitial(title, index)))),
      buildPreviewItemRows(content, 4),
    ),
  ],
  'collect:survey': (content, { provide }) => {
    // One bar per item: the title is cut to a width of 12 to fit under its bar, and the heights
    // fall from 46 to 4 by position. They are sample votes and do not add up to 100.
    const bars = content.items.map(({ title }, index) => ({
      x: truncateByWidth(title, 12),
      y: cycle([46, 31, 18, 11, 7, 4], index),
    }));
    // The question offers the first four titles uncut, whereas the chart has a bar for each item,
    // so with more than four items the two lists differ in length.
    const answers = previewNode('RadioGroup', { options: content.items.slice(0, 4).map(item => item.title) });
    // The chart is given what `provide` returns for the key 'bars', not the array itself. The
    // question and its progress sit on the left and the results on the right, in equal columns.
    return [
      intro(content),
      splitRow(
        [1, 1],
        'md',
        column(
          'md',
          progress(1, 3),
          card({}, heading(3, content.formTitle || listLabel(content)), answers, primaryRow(content)),
        ),
        card({ title: content.listTitle }, firstStat(content), chart('bar', provide('bars', bars))),
      ),
    ];
  },
};
