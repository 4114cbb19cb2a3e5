// Templates of the store archetype.
import {
  firstStat,
  highlightFirst,
  input,
  intro,
  itemCard,
  itemLines,
  primary,
  primaryRow,
  secondary,
  tagChips,
  titled,
} from '../blocks/content-blocks.ts';
import {
  button,
  buttonRow,
  card,
  cluster,
  column,
  DIVIDER,
  ghostButton,
  grid,
  heading,
  muted,
  type Nodes,
  plainSection,
  smallButton,
  splitRow,
  spread,
  text,
} from '../blocks/nodes.ts';
import { type Item, itemGroups, listLabel, priceOf, truncateByWidth } from '../blocks/sample-data.ts';
import { designedIntro, type Templates } from './template.ts';

/**
 * One node object can serve many cards because `assignNodeIds` copies nodes and numbers each copy
 * separately.
 */
const ADD_BUTTON = smallButton('+');

const orderLine = ({ title }: Item, quantity: number) => text(`${truncateByWidth(title, 14)} × ${quantity}`);

/**
 * When no amount is found, the falsy value is passed on and skipped, so the order line stands
 * without a price.
 */
function price({ detail }: Item): Nodes {
  const amount = priceOf(detail);
  return amount && muted(amount);
}

export const STORE_TEMPLATES: Templates = {
  'store:menu': content => {
    // The groups drive both the category buttons and the dish sections, so the two stay in the
    // same order.
    const groups = itemGroups(content);
    // The first category looks selected. An untitled group still needs a button label and takes
    // the list's, whereas its section below simply has no title.
    const categories = groups.map(({ title }, index) =>
      button(title || listLabel(content), index === 0 ? 'secondary' : 'ghost', 'sm'),
    );
    const dishes = groups.map(({ title, items }) =>
      plainSection(
        title,
        items.map(item => spread(itemLines(item), ADD_BUTTON)),
      ),
    );
    // The sample cart holds the first two items, one of each.
    const order = content.items.slice(0, 2).map(item => spread(orderLine(item, 1), price(item)));
    const cart = card(
      { tone: 'muted', title: content.formTitle },
      order,
      DIVIDER,
      firstStat(content),
      primaryRow(content),
    );
    return [intro(content), splitRow([1, 3, 2], 'md', column('sm', categories), column('md', dishes), cart)];
  },
  'store:catalog': (content, context) => {
    const products = content.items.slice(0, 4).map(item => itemCard(item, { image: '' }, buttonRow(ADD_BUTTON)));
    const total = content.stats?.[0];
    // Without stats the bar falls back to the list label, so the primary button always has
    // something opposite it.
    const summary = total ? column('sm', muted(total.label), heading(3, total.value)) : text(listLabel(content));
    // The grid has as many columns as products, four at most, which keeps them in a single row.
    return [
      designedIntro(content, context),
      cluster(input(content, { icon: 'search' }), tagChips(content)),
      grid(products.length, 'md', products),
      card({ tone: 'primary' }, spread(summary, primary(content, 'lg'))),
    ];
  },
  'store:counter': content => {
    // Only the first product gets the primary tone; the others take no tone from the merge.
    const products = content.items.map((item, index) =>
      card({ ...titled(item), ...highlightFirst(index) }, buttonRow(ADD_BUTTON)),
    );
    // The first line has a quantity of 2 and the others 1, so the bill shows both cases.
    const order = content.items
      .slice(0, 3)
      .map((item, index) => spread(orderLine(item, index === 0 ? 2 : 1), cluster(price(item), ghostButton('−'))));
    // Without stats there is no total, and the buttons follow the divider directly.
    const bill = card(
      { title: content.formTitle },
      order,
      DIVIDER,
      firstStat(content),
      buttonRow(secondary(content, 'lg'), primary(content, 'lg')),
    );
    return [intro(content), splitRow([3, 2], 'md', column('sm', tagChips(content), grid(3, 'sm', products)), bill)];
  },
};
