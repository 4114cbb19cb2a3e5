/*
 * Measures how long a large app document takes to validate, and to load when it needs the maximum
 * number of repairs. Parsing the same text as JSON serves as the yardstick for validation, and
 * validation in turn for the repairing load, so the limits scale with the speed of the machine.
 */
import { AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { loadSpecEnvelope, MAX_SPEC_REPAIRS } from '#platform/dsl/loading/load-spec.ts';
import { type Bench, medianMs } from './support/measure.ts';

/** The document of an app with one page of 3,000 nodes. The first of them may lack a prop. */
function largeDocument({ faultyNodes }: { faultyNodes: number }): string {
  // Each card counts six nodes: itself, the text, the input, the row, the badge and the button.
  // 500 cards make 3,000.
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
          { type: 'Badge', ...(index >= faultyNodes && { label: 'new' }) },
          { type: 'Button', label: 'Open', onClick: [{ type: 'state.set', target: 'order', value: index }] },
        ],
      },
    ],
  }));
  return JSON.stringify({
    version: '0.1',
    meta: { id: 'orders', name: 'Orders' },
    pages: { home: { type: 'Page', children: cards } },
  });
}

const bench: Bench = async () => {
  const text = largeDocument({ faultyNodes: 0 });
  const document = JSON.parse(text);
  const parsing = await medianMs(() => JSON.parse(text));
  const validation = await medianMs(() => AppSpecSchema.parse(document));

  // One missing badge label per faulty card uses up the repair allowance exactly.
  const damaged = JSON.parse(largeDocument({ faultyNodes: MAX_SPEC_REPAIRS }));
  const worstLoad = await medianMs(() => loadSpecEnvelope(damaged), { rounds: 5, warmUp: 1 });
  // If parsing takes 4 ms, validation may take 22 ms.
  return [
    { name: 'validate a page of 3,000 nodes', measured: validation, limit: 3 * parsing + 10, unit: 'ms' },
    {
      name: 'load it with 64 repairs, against one validation',
      measured: worstLoad / validation,
      limit: 100,
      unit: 'times',
    },
  ];
};
export default bench;
