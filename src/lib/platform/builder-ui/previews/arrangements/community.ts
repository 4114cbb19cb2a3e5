// Templates of the community archetype.
import {
  intro,
  itemAvatar,
  itemLines,
  primary,
  stats,
  tagChips,
  textarea,
  titleBar,
  titled,
} from '../blocks/content-blocks.ts';
import {
  badge,
  card,
  cluster,
  column,
  ghostButton,
  grid,
  icon,
  muted,
  splitRow,
  spread,
  text,
  twoLines,
  withDividers,
} from '../blocks/nodes.ts';
import { cycle, firstItem, itemGroups } from '../blocks/sample-data.ts';
import { designedIntro, type Templates } from './template.ts';

/**
 * The feed's text area takes the first non-empty string of placeholder, form title and primary
 * action; `||` is needed because an empty string must fall through too. The feed shows at most
 * four posts, and the like counts are four fixed samples picked by index.
 */
export const COMMUNITY_TEMPLATES: Templates = {
  'community:feed': content => [
    intro(content),
    card(
      {},
      textarea(content.inputPlaceholder || content.formTitle || content.primaryAction, 2),
      spread(cluster(icon('image'), icon('link')), primary(content, 'sm')),
    ),
    content.items
      .slice(0, 4)
      .map(({ title, detail, tag }, index) =>
        card(
          {},
          cluster(itemAvatar(detail, index), twoLines(title, tag)),
          detail && text(detail, { size: 'md' }),
          cluster(
            icon('heart'),
            muted(cycle(['24', '8', '13', '5'], index)),
            content.secondaryAction && ghostButton(content.secondaryAction),
          ),
        ),
      ),
  ],
  'community:forum': content => {
    // The reply counts are samples picked by position, so a topic keeps its number as long as it
    // keeps its place in the list.
    const topics = content.items.map((item, index) =>
      spread(
        cluster(itemAvatar(item.detail, index), itemLines(item)),
        cluster(badge(item.tag), icon('users'), muted(cycle(['42', '17', '9', '25', '3', '12'], index))),
      ),
    );
    // Groups without a title are dropped, since a board is shown by its name. The number beside it
    // is the real count of items in the group.
    const boards = itemGroups(content)
      .filter(group => group.title)
      .map(({ title, items }) => spread(text(title), muted(String(items.length))));
    // When no named group remains, the side card shows the stats instead of an empty box.
    return [
      titleBar(content, primary(content, 'sm')),
      tagChips(content),
      splitRow(
        [3, 1],
        'md',
        column('sm', withDividers(topics)),
        card({ tone: 'muted' }, boards.length > 0 ? boards : stats(content)),
      ),
    ];
  },
  'community:wall': (content, context) => {
    // The first item is pinned above the lanes, so the notes start at the second.
    const pinned = firstItem(content);
    // `slice` restarts the index at 0; adding 1 restores the item's position in the full list for
    // its avatar.
    const notes = content.items
      .slice(1)
      .map((item, index) => card(titled(item), cluster(itemAvatar(item.detail, index + 1), badge(item.tag))));
    // Notes are dealt out in turn, so reading across the lanes keeps their order. Five notes give
    // lanes of 0 and 3, 1 and 4, and 2.
    return [
      designedIntro(content, context),
      card(
        { ...titled(pinned), tone: 'primary' },
        spread(cluster(icon('bell', 'primary'), badge(pinned.tag)), primary(content, 'sm')),
      ),
      grid(
        3,
        'md',
        [0, 1, 2].map(lane =>
          column(
            'md',
            notes.filter((_, index) => index % 3 === lane),
          ),
        ),
      ),
    ];
  },
};
