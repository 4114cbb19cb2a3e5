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

/**
 * `key` does two jobs: it names the data handed to `provide` and picks the pin layout.
 */
function map(
  content: Content,
  { palette, provide }: TemplateContext,
  key: 'map' | 'route',
  w: number,
  h: number,
): Nodes {
  // One pin per item within the limits of the shape builder, so items after the sixth have a
  // number in the list but no pin on the map.
  const shapes = buildMapPlaceholderShapes(palette, content.items.length, { w, h }, key === 'route');
  // The canvas must have the same width and height as the shapes were computed for, or the drawing
  // would not fill it.
  return previewNode('Canvas', { source: provide(key, shapes), width: w, height: h });
}

/**
 * Counts from one, as the labels on the map do, so a row and its pin carry the same number.
 */
const pinNumber = (index: number) => avatar(String(index + 1), 'sm');

export const PLACES_TEMPLATES: Templates = {
  'places:map': (content, context) => {
    // List order decides the number, so the items must not be sorted or filtered here without
    // doing the same for the map.
    const places = content.items.map((item, index) =>
      spread(cluster(pinNumber(index), itemLines(item)), badge(item.tag)),
    );
    return [
      titleBar(content, primary(content, 'sm')),
      splitRow(
        [3, 2],
        'md',
        map(content, context, 'map', 160, 120),
        column('sm', input(content, { icon: 'search' }), tagChips(content), places),
      ),
    ];
  },
  'places:itinerary': (content, context) => {
    // Stops beyond the last time slot get an empty label instead of `undefined`.
    const stops = content.items.map((item, index) =>
      fitRow(
        { gap: 'md', align: 'center' },
        muted(TIME_SLOTS[index] ?? ''),
        pinNumber(index),
        itemLines(item),
        badge(item.tag),
      ),
    );
    // The route is drawn on a wide, low strip above the stops, so the stops keep the full page
    // width.
    return [
      intro(content),
      tagChips(content),
      map(content, context, 'route', 240, 64),
      plainSection(content.listTitle, stops),
      statRow(content),
    ];
  },
  'places:directory': content => {
    // Closes over `content` for the button label, so it can be passed straight to `map` below.
    const place = ({ title, detail }: Item) =>
      card(
        { title, image: '' },
        detail && cluster(icon('map-pin'), muted(detail)),
        buttonRow(smallButton(otherAction(content))),
      );
    // Each group of items becomes its own section with a grid of three columns.
    return [
      displayTitle(content),
      subtitle(content),
      input(content, { size: 'lg', icon: 'search' }),
      tagChips(content),
      itemGroups(content).map(({ title, items }) => plainSection(title, grid(3, 'md', items.map(place)))),
    ];
  },
};
