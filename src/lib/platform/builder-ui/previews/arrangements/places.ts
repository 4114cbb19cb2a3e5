// Templates of the places archetype.
import {
  displayTitle,
  input,
  intro,
  itemLines,
  otherAction,
  primary,
  statRow,
  subtitle,
  tagChips,
  titleBar,
} from '../blocks/content-blocks.ts';
import {
  avatar,
  badge,
  buttonRow,
  card,
  cluster,
  column,
  fitRow,
  grid,
  icon,
  muted,
  type Nodes,
  plainSection,
  previewNode,
  smallButton,
  splitRow,
  spread,
} from '../blocks/nodes.ts';
import { type Content, type Item, itemGroups, TIME_SLOTS } from '../blocks/sample-data.ts';
import { buildMapPlaceholderShapes } from './map-placeholder.ts';
import type { TemplateContext, Templates } from './template.ts';

function map(c: Content, { palette, provide }: TemplateContext, key: 'map' | 'route', w: number, h: number): Nodes {
  const shapes = buildMapPlaceholderShapes(palette, c.items.length, { w, h }, key === 'route');
  return previewNode('Canvas', { source: provide(key, shapes), width: w, height: h });
}

const pinNumber = (index: number) => avatar(String(index + 1), 'sm');

export const PLACES_TEMPLATES: Templates = {
  'places:map': (c, context) => {
    const places = c.items.map((item, index) => spread(cluster(pinNumber(index), itemLines(item)), badge(item.tag)));
    return [
      titleBar(c, primary(c, 'sm')),
      splitRow(
        [3, 2],
        'md',
        map(c, context, 'map', 160, 120),
        column('sm', input(c, { icon: 'search' }), tagChips(c), places),
      ),
    ];
  },
  'places:itinerary': (c, context) => {
    const stops = c.items.map((item, index) =>
      fitRow(
        { gap: 'md', align: 'center' },
        muted(TIME_SLOTS[index] ?? ''),
        pinNumber(index),
        itemLines(item),
        badge(item.tag),
      ),
    );
    return [intro(c), tagChips(c), map(c, context, 'route', 240, 64), plainSection(c.listTitle, stops), statRow(c)];
  },
  'places:directory': c => {
    const place = ({ title, detail }: Item) =>
      card(
        { title, image: '' },
        detail && cluster(icon('map-pin'), muted(detail)),
        buttonRow(smallButton(otherAction(c))),
      );
    return [
      displayTitle(c),
      subtitle(c),
      input(c, { size: 'lg', icon: 'search' }),
      tagChips(c),
      itemGroups(c).map(({ title, items }) => plainSection(title, grid(3, 'md', items.map(place)))),
    ];
  },
};
