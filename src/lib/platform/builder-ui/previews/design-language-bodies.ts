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

const buildPreviewFormControls = (content: Content): Nodes => [input(content), buttonPair(content)];

const listAndForm = (content: Content, list: Nodes): Nodes => [
  section(content.listTitle, list),
  section(content.formTitle, buildPreviewFormControls(content)),
];

/**
 * The first stat goes in a primary card and the others stack beside it. A single stat gets a
 * one-column grid, so no empty cell stays next to it. When `firstStat` yields nothing, that falsy
 * value is returned in place of a grid.
 */
function cozyStats(content: Content): Nodes {
  const first = firstStat(content);
  const others = otherStats(content);
  const hasOthers = others.length > 0;
  return first && grid(hasOthers ? 2 : 1, 'md', card({ tone: 'primary' }, first), hasOthers && column('md', others));
}

/**
 * Entries are functions, so only the chosen design's body is built. The map is partial: an id
 * without an entry, such as "classic", is served by `defaultBody`.
 */
const BODIES: Partial<Record<DesignId, (content: Content) => Nodes>> = {
  magazine: content => [
    displayTitle(content),
    subtitle(content, { size: 'lead', variant: 'muted' }),
    statRow(content, 'lg'),
    listAndForm(content, column('md', itemCards(content))),
  ],
  cozy: content => [intro(content), cozyStats(content), listAndForm(content, grid(2, 'md', itemCards(content)))],
  swiss: content => [
    displayTitle(content),
    subtitle(content),
    statGrid(content, 'lg', true),
    listAndForm(content, grid(3, 'md', itemCards(content))),
  ],
  // Unlike the other entries, this one shows no text input, just the pair of buttons, so
  // `formTitle` goes unused.
  poster: content => [
    displayTitle(content),
    subtitle(content, { size: 'lg' }),
    statGrid(content, 'md'),
    plainSection(content.listTitle, grid(2, 'md', itemCards(content, true))),
    buttonPair(content, 'lg'),
  ],
  console: content => [intro(content), statGrid(content, 'sm'), listAndForm(content, itemsTable(content))],
  terminal: content => [intro(content), statGrid(content, 'sm', true), listAndForm(content, itemsTable(content))],
  // An empty `stats` array counts as no stats. With stats, at most three item cards follow them in
  // the three-column grid; without, up to four cards fill it on their own.
  bento: content => [
    displayTitle(content),
    subtitle(content),
    grid(
      3,
      'md',
      stats(content, true),
      content.stats?.length ? itemCards(content).slice(0, 3) : itemCards(content, true).slice(0, 4),
    ),
    section(content.formTitle, buildPreviewFormControls(content)),
  ],
  notebook: content => [
    plainTitle(content),
    subtitle(content, { size: 'md', variant: 'muted' }),
    statRow(content),
    listAndForm(content, grid(2, 'lg', itemCards(content, true))),
  ],
};

const defaultBody = (content: Content): Nodes => [
  intro(content),
  statGrid(content, 'md'),
  listAndForm(content, grid(2, 'md', itemCards(content))),
];

export const buildDesignLanguageBody = (design: DesignId, content: Content): Nodes =>
  (BODIES[design] ?? defaultBody)(content);
