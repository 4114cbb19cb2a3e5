// Page bodies for proposals without an archetype: each shows off its design language.
import type { DesignId } from '#platform/dsl/document/design-ids.ts';
import {
  buttonPair,
  displayTitle,
  firstStat,
  input,
  intro,
  itemCards,
  itemsTable,
  otherStats,
  plainTitle,
  statGrid,
  statRow,
  stats,
  subtitle,
} from './blocks/content-blocks.ts';
import { card, column, grid, type Nodes, plainSection, section } from './blocks/nodes.ts';
import type { Content } from './blocks/sample-data.ts';

const buildPreviewFormControls = (c: Content): Nodes => [input(c), buttonPair(c)];

const listAndForm = (c: Content, list: Nodes): Nodes => [
  section(c.listTitle, list),
  section(c.formTitle, buildPreviewFormControls(c)),
];

function cozyStats(c: Content): Nodes {
  const first = firstStat(c);
  const others = otherStats(c);
  const hasOthers = others.length > 0;
  return first && grid(hasOthers ? 2 : 1, 'md', card({ tone: 'primary' }, first), hasOthers && column('md', others));
}

const BODIES: Partial<Record<DesignId, (content: Content) => Nodes>> = {
  magazine: c => [
    displayTitle(c),
    subtitle(c, { size: 'lead', variant: 'muted' }),
    statRow(c, 'lg'),
    listAndForm(c, column('md', itemCards(c))),
  ],
  cozy: c => [intro(c), cozyStats(c), listAndForm(c, grid(2, 'md', itemCards(c)))],
  swiss: c => [displayTitle(c), subtitle(c), statGrid(c, 'lg', true), listAndForm(c, grid(3, 'md', itemCards(c)))],
  poster: c => [
    displayTitle(c),
    subtitle(c, { size: 'lg' }),
    statGrid(c, 'md'),
    plainSection(c.listTitle, grid(2, 'md', itemCards(c, true))),
    buttonPair(c, 'lg'),
  ],
  console: c => [intro(c), statGrid(c, 'sm'), listAndForm(c, itemsTable(c))],
  terminal: c => [intro(c), statGrid(c, 'sm', true), listAndForm(c, itemsTable(c))],
  bento: c => [
    displayTitle(c),
    subtitle(c),
    grid(3, 'md', stats(c, true), c.stats?.length ? itemCards(c).slice(0, 3) : itemCards(c, true).slice(0, 4)),
    section(c.formTitle, buildPreviewFormControls(c)),
  ],
  notebook: c => [
    plainTitle(c),
    subtitle(c, { size: 'md', variant: 'muted' }),
    statRow(c),
    listAndForm(c, grid(2, 'lg', itemCards(c, true))),
  ],
};

const defaultBody = (c: Content): Nodes => [intro(c), statGrid(c, 'md'), listAndForm(c, grid(2, 'md', itemCards(c)))];

export const buildDesignLanguageBody = (design: DesignId, content: Content): Nodes =>
  (BODIES[design] ?? defaultBody)(content);
