import { PageSchema } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { type Bench, medianMs } from './measure.ts';

/** A page of 3,000 nodes, as a large app has it: cards with texts in two languages, inputs and actions. */
function largePage(): ComponentNode {
  const cards = Array.from({ length: 500 }, (_, index) => ({
    type: 'Card',
    id: `card-${index}`,
    title: { en: `Order ${index}`, ja: `注文 ${index}` },
    children: [
      { type: 'Text', content: `Ordered on {{ state.day${index} | date }}` },
      { type: 'TextInput', label: 'Note', bindTo: `notes.order${index}` },
      {
        type: 'Row',
        children: [
          { type: 'Badge', label: 'new' },
          { type: 'Button', label: 'Open', onClick: [{ type: 'state.set', target: 'order', value: index }] },
        ],
      },
    ],
  }));
  return { type: 'Page', children: cards };
}

const bench: Bench = async () => {
  const json = JSON.stringify(largePage());
  const page = JSON.parse(json);
  const parsing = await medianMs(() => JSON.parse(json));
  return [
    {
      name: 'validate a page of 3,000 nodes',
      measured: await medianMs(() => PageSchema.parse(page)),
      limit: 3 * parsing + 10,
      unit: 'ms',
    },
  ];
};
export default bench;
