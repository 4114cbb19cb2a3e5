// Templates of the archetypes for browsing a collection: discovery, gallery, media.
import {
  buttonPair,
  coverCard,
  displayTitle,
  input,
  intro,
  itemLines,
  itemList,
  plainTitle,
  primary,
  primaryRow,
  subtitle,
  tagChips,
  titled,
} from '../blocks/content-blocks.ts';
import {
  avatar,
  badge,
  card,
  cluster,
  column,
  ghostButton,
  heading,
  muted,
  plainSection,
  previewNode,
  progress,
  type Size,
  smallButton,
  splitRow,
  spread,
  text,
  twoLines,
  withDividers,
} from '../blocks/nodes.ts';
import { type Content, firstCharacter, firstItem, itemGroups, joinParts } from '../blocks/sample-data.ts';
import { designedIntro, type Templates } from './template.ts';

const rail = (columns: number, aspect?: 'square') => itemList({ layout: 'rail', columns }, coverCard(aspect));

const playerControls = (c: Content, size: Size) => cluster(ghostButton('‹'), primary(c, size), ghostButton('›'));

export const BROWSING_TEMPLATES: Templates = {
  'discovery:grid': c => [
    displayTitle(c),
    subtitle(c),
    input(c, { size: 'lg', icon: 'search' }),
    tagChips(c),
    plainSection(c.listTitle, rail(3)),
    buttonPair(c, 'lg'),
  ],
  'discovery:featured': c => {
    const { title, detail } = firstItem(c);
    const feature = [heading(2, title, 'display'), detail && text(detail), primaryRow(c)];
    return [
      intro(c),
      card({ tone: 'primary', image: '', imageAspect: 'banner' }, feature),
      tagChips(c),
      plainSection(c.listTitle, rail(3)),
    ];
  },
  'discovery:timeline': c => [
    intro(c),
    tagChips(c),
    itemGroups(c).map(({ title, items }) =>
      plainSection(
        title,
        items.map(item => spread(itemLines(item), primaryRow(c, 'sm'))),
      ),
    ),
  ],

  'gallery:wall': (c, context) => [
    designedIntro(c, context),
    tagChips(c),
    itemList({ layout: 'masonry', columns: 4 }, coverCard('auto')),
  ],
  'gallery:collections': (c, context) => [
    designedIntro(c, context),
    itemGroups(c).map(({ title }) => plainSection(title || c.listTitle, rail(4, 'square'), ghostButton('→'))),
  ],
  'gallery:spotlight': c => {
    const { title, detail, tag } = firstItem(c);
    const caption = column('sm', heading(2, title), detail && muted(detail), badge(tag), primaryRow(c, 'sm'));
    return [plainTitle(c), splitRow([3, 2], 'md', card({ title, image: '' }), caption), rail(6, 'square')];
  },

  'media:library': (c, context) => {
    const playing = firstItem(c);
    const tracks = c.items.map((item, index) =>
      spread(
        cluster(muted(String(index + 1).padStart(2, '0')), itemLines(item)),
        cluster(item.tag && muted(item.tag), ghostButton(c.primaryAction)),
      ),
    );
    return [
      designedIntro(c, context),
      tagChips(c),
      rail(5, 'square'),
      card(
        { tone: 'primary' },
        spread(cluster(avatar(firstCharacter(playing.title)), itemLines(playing)), playerControls(c, 'sm')),
        progress(35),
      ),
      plainSection(c.listTitle, tracks),
    ];
  },
  'media:episodes': c => {
    const episodes = c.items.map(({ title, tag, detail }) =>
      spread(twoLines(title, joinParts(' · ', tag, detail)), smallButton(c.primaryAction)),
    );
    return [
      splitRow(
        [1, 2],
        'lg',
        card(
          { tone: 'primary' },
          previewNode('Icon', { name: 'music', size: 'lg', tone: 'primary' }),
          heading(2, c.title),
        ),
        column('md', displayTitle(c), subtitle(c, { size: 'lead', variant: 'muted' }), buttonPair(c, 'lg')),
      ),
      plainSection(c.listTitle, withDividers(episodes)),
    ];
  },
  'media:player': c => {
    const queue = c.items
      .slice(1)
      .map(item =>
        spread(cluster(avatar(firstCharacter(item.title), 'sm'), itemLines(item)), item.tag && muted(item.tag)),
      );
    const player = card(
      { ...titled(firstItem(c)), image: '', imageAspect: 'wide' },
      progress(42),
      playerControls(c, 'lg'),
    );
    return [plainTitle(c), splitRow([3, 2], 'lg', player, column('sm', c.listTitle && heading(3, c.listTitle), queue))];
  },
};
