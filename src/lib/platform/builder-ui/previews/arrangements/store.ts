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

const ADD_BUTTON = smallButton('+');

const orderLine = ({ title }: Item, quantity: number) => text(`${truncateByWidth(title, 14)} × ${quantity}`);

function price({ detail }: Item): Nodes {
  const amount = priceOf(detail);
  return amount && muted(amount);
}

export const STORE_TEMPLATES: Templates = {
  'store:menu': c => {
    const groups = itemGroups(c);
    const categories = groups.map(({ title }, index) =>
      button(title || listLabel(c), index === 0 ? 'secondary' : 'ghost', 'sm'),
    );
    const dishes = groups.map(({ title, items }) =>
      plainSection(
        title,
        items.map(item => spread(itemLines(item), ADD_BUTTON)),
      ),
    );
    const order = c.items.slice(0, 2).map(item => spread(orderLine(item, 1), price(item)));
    const cart = card({ tone: 'muted', title: c.formTitle }, order, DIVIDER, firstStat(c), primaryRow(c));
    return [intro(c), splitRow([1, 3, 2], 'md', column('sm', categories), column('md', dishes), cart)];
  },
  'store:catalog': (c, context) => {
    const products = c.items.slice(0, 4).map(item => itemCard(item, { image: '' }, buttonRow(ADD_BUTTON)));
    const total = c.stats?.[0];
    const summary = total ? column('sm', muted(total.label), heading(3, total.value)) : text(listLabel(c));
    return [
      designedIntro(c, context),
      cluster(input(c, { icon: 'search' }), tagChips(c)),
      grid(products.length, 'md', products),
      card({ tone: 'primary' }, spread(summary, primary(c, 'lg'))),
    ];
  },
  'store:counter': c => {
    const products = c.items.map((item, index) =>
      card({ ...titled(item), ...highlightFirst(index) }, buttonRow(ADD_BUTTON)),
    );
    const order = c.items
      .slice(0, 3)
      .map((item, index) => spread(orderLine(item, index === 0 ? 2 : 1), cluster(price(item), ghostButton('−'))));
    const bill = card(
      { title: c.formTitle },
      order,
      DIVIDER,
      firstStat(c),
      buttonRow(secondary(c, 'lg'), primary(c, 'lg')),
    );
    return [intro(c), splitRow([3, 2], 'md', column('sm', tagChips(c), grid(3, 'sm', products)), bill)];
  },
};
