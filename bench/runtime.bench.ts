import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import { type Bench, medianMs } from './support/measure.ts';

const WRITES = 1000;

/** A session of a busy page: every component subscribes to the state, with rows in the state and in a collection. */
function session(rowCount: number) {
  const rows = Array.from({ length: rowCount }, (_, id) => ({ id, title: `Row ${id}`, done: false }));
  const store = createRuntimeStore({ state: { rows, filter: { text: '', owner: { id: 1 } } } });
  store.getState().setQueryData('rows', rows);
  let redrawn = 0;
  for (let n = 0; n < 1000; n++) {
    store.subscribe(({ queryData }, before) => {
      if (queryData !== before.queryData) redrawn++;
    });
  }
  const write = (path: string) => () => {
    for (let n = 0; n < WRITES; n++) store.getState().setState(path, n);
    if (redrawn > 0) throw new Error('A write to the state changed the rows beside it.');
  };
  return { rows, write };
}

const bench: Bench = async () => {
  const [small, large] = [session(10), session(10_000)];
  const beside = await medianMs(large.write('filter.owner.id'));
  const alone = await medianMs(small.write('filter.owner.id'));
  const inside = await medianMs(large.write('rows.5000.done'));
  let copy: unknown[] = [];
  const copyingAll = await medianMs(() => {
    for (let n = 0; n < WRITES; n++) copy = large.rows.map(row => ({ ...row }));
  });
  if (copy.length !== large.rows.length) throw new Error('The rows were not copied.');
  return [
    { name: '1,000 state writes beside 10,000 rows, against 10', measured: beside / alone, limit: 4, unit: 'times' },
    { name: '1,000 writes into one of 10,000 rows', measured: inside, limit: alone + copyingAll / 2, unit: 'ms' },
  ];
};

export default bench;
