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

const articles = ({ items }: Content): Nodes =>
  items.map(({ title, detail }) => [heading(3, title), detail && text(detail, { size: 'md' })]);

const statBand = (c: Content): Nodes => !!c.stats?.length && bandSection(undefined, statRow(c, 'lg'));

const hero = (c: Content, align: 'left' | 'center', ...children: Nodes[]) =>
  previewNode('Hero', { title: c.title, subtitle: c.subtitle || undefined, background: 'mesh', align }, children);

const portrait = (c: Content) => avatar(avatarInitial(c.title, 0), 'lg');

const profileHeader = (c: Content) =>
  spread(fitRow({ gap: 'md' }, portrait(c), column('sm', intro(c))), buttonRow(secondary(c, 'sm'), primary(c, 'md')));

export const PUBLISHING_TEMPLATES: Templates = {
  'editorial:column': c => [
    displayTitle(c),
    subtitle(c, { size: 'lead' }),
    statBand(c),
    plainSection(c.listTitle, articles(c)),
  ],
  'editorial:digest': c => [
    intro(c),
    itemGroups(c).map(({ title, items }) =>
      plainSection(
        title || c.listTitle,
        column(
          'sm',
          items.map(item => itemCard(item)),
        ),
      ),
    ),
  ],
  'editorial:cover': c => [
    hero(c, 'left'),
    splitRow([2, 1], 'lg', column('md', articles(c)), column('md', stats(c, true))),
  ],

  'landing:story': c => [
    hero(c, 'left', buttonPair(c, 'lg')),
    plainSection(c.listTitle, grid(3, 'md', itemCards(c))),
    statBand(c),
  ],
  'landing:catalog': c => [
    displayTitle(c),
    subtitle(c),
    itemGroups(c).map(({ title, items }) =>
      plainSection(
        title || c.listTitle,
        grid(
          3,
          'md',
          items.map(item => itemCard(item, { image: '' })),
        ),
      ),
    ),
    bandSection(c.formTitle, primaryRow(c)),
  ],
  'landing:event': c => [
    hero(c, 'center', primaryRow(c)),
    plainSection(c.listTitle, buildPreviewItemRows(c, 4)),
    grid(
      3,
      'md',
      c.items.slice(0, 3).map(({ title }) => card({ title }, avatar(firstCharacter(title)))),
    ),
  ],

  'profile:links': c => [
    column(
      'sm',
      flatten([portrait(c), intro(c), primary(c, 'lg')]).map(node => fitRow({ justify: 'center' }, node)),
    ),
    column(
      'sm',
      c.items.map((item, index) => card(highlightFirst(index), spread(itemLines(item), icon('arrow-right')))),
    ),
    fitRow(
      { justify: 'center', gap: 'md' },
      (['mail', 'globe', 'camera'] as const).map(name => previewNode('Icon', { name, tone: 'muted' })),
    ),
  ],
  'profile:portfolio': c => [profileHeader(c), tagChips(c), itemList({ columns: 3 }, coverCard())],
  'profile:resume': c => {
    const skills = distinctTags(c).map(tag => badge(tag));
    const entries = c.items.map(item =>
      fitRow({ justify: 'between', align: 'start' }, itemLines(item), item.tag && muted(item.tag)),
    );
    return [
      profileHeader(c),
      splitRow(
        [1, 2],
        'lg',
        column('md', statFacts(c, ['star', 'map-pin', 'mail'], 'muted'), skills.length > 0 && cluster(skills)),
        plainSection(c.listTitle, withDividers(entries)),
      ),
    ];
  },
};
