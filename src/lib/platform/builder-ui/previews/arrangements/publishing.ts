// Templates of the archetypes that present content to visitors: editorial, landing, profile.
import {
  buildPreviewItemRows,
  buttonPair,
  coverCard,
  displayTitle,
  highlightFirst,
  intro,
  itemCard,
  itemCards,
  itemLines,
  itemList,
  primary,
  primaryRow,
  secondary,
  statFacts,
  statRow,
  stats,
  subtitle,
  tagChips,
} from '../blocks/content-blocks.ts';
import {
  avatar,
  badge,
  bandSection,
  buttonRow,
  card,
  cluster,
  column,
  fitRow,
  flatten,
  grid,
  heading,
  icon,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  splitRow,
  spread,
  text,
  withDividers,
} from '../blocks/nodes.ts';
import { avatarInitial, type Content, distinctTags, firstCharacter, itemGroups } from '../blocks/sample-data.ts';
import type { Templates } from './template.ts';

/**
 * Each item yields a nested pair that the enclosing node flattens later, so an item without a
 * detail leaves just its heading.
 */
const articles = ({ items }: Content): Nodes =>
  items.map(({ title, detail }) => [heading(3, title), detail && text(detail, { size: 'md' })]);

/**
 * Without stats this is false, which `flatten` skips, so no empty band appears. The `!!` is needed
 * because a bare length of 0 is a number, which `Nodes` does not admit.
 */
const statBand = (content: Content): Nodes => !!content.stats?.length && bandSection(undefined, statRow(content, 'lg'));

/**
 * An empty subtitle becomes undefined because `previewNode` drops undefined props but would keep
 * an empty string.
 */
const hero = (content: Content, align: 'left' | 'center', ...children: Nodes[]) =>
  previewNode(
    'Hero',
    { title: content.title, subtitle: content.subtitle || undefined, background: 'mesh', align },
    children,
  );

const portrait = (content: Content) => avatar(avatarInitial(content.title, 0), 'lg');

/**
 * A missing secondary action is skipped when the row is flattened, leaving the primary button
 * alone on the right.
 */
const profileHeader = (content: Content) =>
  spread(
    fitRow({ gap: 'md' }, portrait(content), column('sm', intro(content))),
    buttonRow(secondary(content, 'sm'), primary(content, 'md')),
  );

/**
 * Templates may return nested lists with absent blocks in them, since `Nodes` allows both. Groups
 * without a title fall back to the list title. In 'profile:links' the header must be flattened
 * before the map: `intro` is a list of its own, so mapping the raw array would put title and
 * subtitle side by side in one centred row instead of giving each its own.
 */
export const PUBLISHING_TEMPLATES: Templates = {
  'editorial:column': content => [
    displayTitle(content),
    subtitle(content, { size: 'lead' }),
    statBand(content),
    plainSection(content.listTitle, articles(content)),
  ],
  'editorial:digest': content => [
    intro(content),
    itemGroups(content).map(({ title, items }) =>
      plainSection(
        title || content.listTitle,
        column(
          'sm',
          items.map(item => itemCard(item)),
        ),
      ),
    ),
  ],
  'editorial:cover': content => [
    hero(content, 'left'),
    splitRow([2, 1], 'lg', column('md', articles(content)), column('md', stats(content, true))),
  ],

  'landing:story': content => [
    hero(content, 'left', buttonPair(content, 'lg')),
    plainSection(content.listTitle, grid(3, 'md', itemCards(content))),
    statBand(content),
  ],
  'landing:catalog': content => [
    displayTitle(content),
    subtitle(content),
    itemGroups(content).map(({ title, items }) =>
      plainSection(
        title || content.listTitle,
        grid(
          3,
          'md',
          items.map(item => itemCard(item, { image: '' })),
        ),
      ),
    ),
    bandSection(content.formTitle, primaryRow(content)),
  ],
  'landing:event': content => [
    hero(content, 'center', primaryRow(content)),
    plainSection(content.listTitle, buildPreviewItemRows(content, 4)),
    grid(
      3,
      'md',
      content.items.slice(0, 3).map(({ title }) => card({ title }, avatar(firstCharacter(title)))),
    ),
  ],

  'profile:links': content => [
    column(
      'sm',
      flatten([portrait(content), intro(content), primary(content, 'lg')]).map(node =>
        fitRow({ justify: 'center' }, node),
      ),
    ),
    column(
      'sm',
      content.items.map((item, index) => card(highlightFirst(index), spread(itemLines(item), icon('arrow-right')))),
    ),
    fitRow(
      { justify: 'center', gap: 'md' },
      (['mail', 'globe', 'camera'] as const).map(name => previewNode('Icon', { name, tone: 'muted' })),
    ),
  ],
  'profile:portfolio': content => [profileHeader(content), tagChips(content), itemList({ columns: 3 }, coverCard())],
  'profile:resume': content => {
    // One badge per distinct tag, however many items share it.
    const skills = distinctTags(content).map(tag => badge(tag));
    // The tag is muted text at the right edge, and 'start' keeps it level with the item's title
    // when a detail adds a second line. An untagged item has its lines alone.
    const entries = content.items.map(item =>
      fitRow({ justify: 'between', align: 'start' }, itemLines(item), item.tag && muted(item.tag)),
    );
    // The length check on the skills avoids an empty row, because `cluster` returns a node even
    // when it has no children. The dividers go between entries, not before the first.
    return [
      profileHeader(content),
      splitRow(
        [1, 2],
        'lg',
        column('md', statFacts(content, ['star', 'map-pin', 'mail'], 'muted'), skills.length > 0 && cluster(skills)),
        plainSection(content.listTitle, withDividers(entries)),
      ),
    ];
  },
};
