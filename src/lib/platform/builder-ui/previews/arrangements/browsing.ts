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

/**
 * No content is passed in: the list gets a single cover card as the pattern for its items, so
 * callers choose just the column count and the shape.
 */
const rail = (columns: number, aspect?: 'square') => itemList({ layout: 'rail', columns }, coverCard(aspect));

/**
 * `size` reaches the middle button alone; the two arrows keep the default of `ghostButton`.
 */
const playerControls = (content: Content, size: Size) =>
  cluster(ghostButton('‹'), primary(content, size), ghostButton('›'));

/**
 * Keys have the form `archetype:arrangement`, which is how `buildArchetypeArrangementBody` looks
 * them up. A template returns a list that may hold nested arrays and falsy entries, as `detail &&
 * text(detail)` does, so new templates can drop an optional block inline instead of building the
 * list in steps.
 */
export const BROWSING_TEMPLATES: Templates = {
  'discovery:grid': content => [
    displayTitle(content),
    subtitle(content),
    input(content, { size: 'lg', icon: 'search' }),
    tagChips(content),
    plainSection(content.listTitle, rail(3)),
    buttonPair(content, 'lg'),
  ],
  'discovery:featured': content => {
    // The first item becomes the banner card, and its title takes the largest heading of the card.
    const { title, detail } = firstItem(content);
    // An empty detail leaves a falsy entry here, so no blank line appears between the title and
    // the buttons.
    const feature = [heading(2, title, 'display'), detail && text(detail), primaryRow(content)];
    return [
      intro(content),
      card({ tone: 'primary', image: '', imageAspect: 'banner' }, feature),
      tagChips(content),
      plainSection(content.listTitle, rail(3)),
    ];
  },
  'discovery:timeline': content => [
    intro(content),
    tagChips(content),
    itemGroups(content).map(({ title, items }) =>
      plainSection(
        title,
        items.map(item => spread(itemLines(item), primaryRow(content, 'sm'))),
      ),
    ),
  ],

  'gallery:wall': (content, context) => [
    designedIntro(content, context),
    tagChips(content),
    itemList({ layout: 'masonry', columns: 4 }, coverCard('auto')),
  ],
  'gallery:collections': (content, context) => [
    designedIntro(content, context),
    itemGroups(content).map(({ title }) =>
      plainSection(title || content.listTitle, rail(4, 'square'), ghostButton('→')),
    ),
  ],
  'gallery:spotlight': content => {
    // The first item fills the large card and its caption.
    const { title, detail, tag } = firstItem(content);
    // The detail is guarded, while the tag goes to `badge` unchecked, so `badge` has to cope with
    // an item that has no tag.
    const caption = column('sm', heading(2, title), detail && muted(detail), badge(tag), primaryRow(content, 'sm'));
    return [plainTitle(content), splitRow([3, 2], 'md', card({ title, image: '' }), caption), rail(6, 'square')];
  },

  'media:library': (content, context) => {
    // The item shown as playing is also the first of the tracks below, because `tracks` maps the
    // whole list.
    const playing = firstItem(content);
    // Track numbers start at one and are padded to two digits: index 0 gives "01" and index 9
    // gives "10". Padding never cuts, so index 99 gives "100".
    const tracks = content.items.map((item, index) =>
      spread(
        cluster(muted(String(index + 1).padStart(2, '0')), itemLines(item)),
        cluster(item.tag && muted(item.tag), ghostButton(content.primaryAction)),
      ),
    );
    // The progress of 35 is a fixed sample value and does not depend on the content.
    return [
      designedIntro(content, context),
      tagChips(content),
      rail(5, 'square'),
      card(
        { tone: 'primary' },
        spread(cluster(avatar(firstCharacter(playing.title)), itemLines(playing)), playerControls(content, 'sm')),
        progress(35),
      ),
      plainSection(content.listTitle, tracks),
    ];
  },
  'media:episodes': content => {
    // Tag and detail share the second line of a row, with a dot between them.
    const episodes = content.items.map(({ title, tag, detail }) =>
      spread(twoLines(title, joinParts(' · ', tag, detail)), smallButton(content.primaryAction)),
    );
    // The cover card takes one third of the width and the title column two thirds.
    return [
      splitRow(
        [1, 2],
        'lg',
        card(
          { tone: 'primary' },
          previewNode('Icon', { name: 'music', size: 'lg', tone: 'primary' }),
          heading(2, content.title),
        ),
        column(
          'md',
          displayTitle(content),
          subtitle(content, { size: 'lead', variant: 'muted' }),
          buttonPair(content, 'lg'),
        ),
      ),
      plainSection(content.listTitle, withDividers(episodes)),
    ];
  },
  'media:player': content => {
    // Starts at the second item because the first one is in the player. A single item leaves the
    // queue empty.
    const queue = content.items
      .slice(1)
      .map(item =>
        spread(cluster(avatar(firstCharacter(item.title), 'sm'), itemLines(item)), item.tag && muted(item.tag)),
      );
    // `image` and `imageAspect` come after the spread, so they win over equal props from `titled`.
    const player = card(
      { ...titled(firstItem(content)), image: '', imageAspect: 'wide' },
      progress(42),
      playerControls(content, 'lg'),
    );
    // Without a list title the heading is left out and the queue stands alone in its column.
    return [
      plainTitle(content),
      splitRow([3, 2], 'lg', player, column('sm', content.listTitle && heading(3, content.listTitle), queue)),
    ];
  },
};
