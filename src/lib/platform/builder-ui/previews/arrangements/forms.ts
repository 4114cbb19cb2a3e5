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

const itemSection = (c: Content, count?: number) => section(c.listTitle, buildPreviewItemRows(c, count));

/** Reads a stat such as "18 / 40". */
function signupProgress({ stats = [] }: Content): Nodes {
  const [, taken = 32, places = 50] = stats.map(({ value }) => /(\d+)\s*\/\s*(\d+)/.exec(value)).find(Boolean) ?? [];
  return progress(Number(taken), Math.max(1, Number(places)));
}

export const FORM_TEMPLATES: Templates = {
  'assistant:chat': c => [
    intro(c),
    previewNode('ChatPanel', {
      agent: 'main',
      height: 'md',
      placeholder: c.inputPlaceholder || undefined,
      suggestions: suggestions(c),
    }),
  ],
  'assistant:split': c => [
    intro(c),
    splitRow(
      [3, 2],
      'md',
      card(
        {},
        c.items.slice(0, 2).map(item => muted(item.title)),
        input(c),
        previewNode('Row', { justify: 'end' }, primary(c)),
      ),
      column('sm', card({ title: listLabel(c) }, buildPreviewItemRows(c, 4)), buttonRow(secondary(c, 'sm'))),
    ),
  ],
  'assistant:tasks': c => [
    intro(c),
    textarea(c.inputPlaceholder || c.primaryAction),
    grid(
      2,
      'md',
      c.items.slice(0, 4).map(item => itemCard(item, {}, button(c.primaryAction, undefined, 'sm'))),
    ),
    card({ tone: 'muted', title: c.formTitle || c.listTitle }, subtitle(c, {})),
  ],

  'wizard:steps': c => [
    intro(c),
    progress(1, 3),
    card({ title: c.formTitle }, firstStat(c), input(c), buttonPair(c, 'lg')),
    plainSection(c.listTitle, buildPreviewItemRows(c)),
  ],
  'wizard:summary': c => [
    intro(c),
    splitRow(
      [3, 2],
      'md',
      column('md', section(c.formTitle, input(c), input(c)), itemSection(c, 3)),
      card({ tone: 'muted', title: c.title }, firstStat(c), buildPreviewItemRows(c, 2), primaryRow(c)),
    ),
  ],
  'wizard:choose': c => {
    const choices = c.items
      .slice(0, 3)
      .map((item, index) => itemCard(item, highlightFirst(index), smallButton(otherAction(c))));
    return [intro(c), grid(choices.length, 'md', choices), card({ title: c.formTitle }, input(c), primaryRow(c))];
  },

  'tool:focused': (c, context) => [
    designedIntro(c, context),
    card({ tone: 'primary' }, firstStat(c), input(c), buttonRow(primary(c, 'lg'), secondary(c))),
    itemSection(c),
  ],
  'tool:split': (c, context) => [
    designedIntro(c, context),
    splitRow(
      [1, 1],
      'md',
      card({ title: c.formTitle }, input(c), primaryRow(c)),
      card({ tone: 'primary' }, firstStat(c) ?? heading(2, c.primaryAction)),
    ),
    itemSection(c),
  ],
  'tool:tracker': (c, context) => [
    titleHeading(c, context),
    firstStat(c) ?? subtitle(c),
    primaryRow(c),
    heatMatrix(context.palette, { square: true }),
    itemSection(c, 3),
  ],

  'collect:form': c => [
    intro(c),
    splitRow(
      [2, 3],
      'md',
      card(
        { title: c.formTitle || c.title },
        input(c),
        previewNode('DatePicker', {}),
        textarea(undefined, 2),
        primaryRow(c),
      ),
      column('md', statGrid(c, 'sm'), itemsTable(c, 'compact')),
    ),
  ],
  'collect:signup': c => [
    card(
      { tone: 'primary' },
      displayTitle(c),
      subtitle(c, { size: 'lg' }),
      statFacts(c, ['calendar', 'map-pin', 'tag'], 'primary'),
      signupProgress(c),
      primaryRow(c),
    ),
    plainSection(
      c.listTitle,
      cluster(c.items.map(({ title }, index) => avatar(avatarInitial(title, index)))),
      buildPreviewItemRows(c, 4),
    ),
  ],
  'collect:survey': (c, { provide }) => {
    const bars = c.items.map(({ title }, index) => ({
      x: truncateByWidth(title, 12),
      y: cycle([46, 31, 18, 11, 7, 4], index),
    }));
    const answers = previewNode('RadioGroup', { options: c.items.slice(0, 4).map(item => item.title) });
    return [
      intro(c),
      splitRow(
        [1, 1],
        'md',
        column('md', progress(1, 3), card({}, heading(3, c.formTitle || listLabel(c)), answers, primaryRow(c))),
        card({ title: c.listTitle }, firstStat(c), chart('bar', provide('bars', bars))),
      ),
    ];
  },
};
