/*
 * Times the evaluation of app expressions against plain functions that compute the same results,
 * then the interpolation of a page full of templates. Each pair runs equally often on both sides
 * over the same rows and state, and the time of the plain function sets the limit for the
 * expression.
 */
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { type Bench, medianMs } from './support/measure.ts';

interface Row {
  readonly id: number;
  readonly name: string;
  readonly done: boolean;
  readonly price: number;
}
interface State {
  readonly user: { readonly name: string; readonly plan: { readonly code: string } };
  readonly count: number;
  readonly limit: number;
  readonly query: string;
  readonly rows: readonly Row[];
}

/**
 * Ids divisible by 3 are done, which is 34 of the 100 rows, so the filter expression has to count
 * 66.
 */
const rows = Array.from({ length: 100 }, (_, id) => ({ id, name: `Row ${id}`, done: id % 3 === 0, price: id * 1.5 }));
const state: State = { user: { name: 'Kim', plan: { code: 'free' } }, count: 7, limit: 10, query: 'abc', rows };
const context: EvalContext = {
  state: { ...state },
  collection: new AccessorRecord(['rows'], () => rows),
  now: 1,
  runtime: { locale: 'en', timezone: null, viewer: null },
  __phase: 'render',
};

/** Expressions as apps write them, each with the same logic as a function. */
const pairs: Record<string, (state: State) => unknown> = {
  'state.count': s => s.count,
  'state.user.plan.code': s => s.user.plan.code,
  'state.count > 0': s => s.count > 0,
  "state.user.plan.code == 'free' && state.count < state.limit": s => s.user.plan.code === 'free' && s.count < s.limit,
  "state.count == 1 ? 'one item' : state.count + ' items'": s => (s.count === 1 ? 'one item' : `${s.count} items`),
  'Math.round(state.count / state.limit * 100)': s => Math.round((s.count / s.limit) * 100),
  'state.query.trim().length == 0': s => s.query.trim().length === 0,
  'state.rows.filter(!this.done).count': s => s.rows.filter(row => !row.done).length,
  'state.rows.map({id: this.id, label: this.name})': s => s.rows.map(row => ({ id: row.id, label: row.name })),
  "state.rows.sum('price')": s => s.rows.reduce((total, row) => total + row.price, 0),
};

/** Keeps results alive, so that the JIT can't eliminate the measured work as dead code. */
let kept: unknown;

/**
 * Storing each result in `kept` is part of the loop on both sides, so it burdens the expression
 * and the function alike.
 */
function repeat(times: number, run: () => unknown): () => void {
  return () => {
    for (let i = 0; i < times; i++) kept = run();
  };
}

const bench: Bench = async () => {
  const figures = [];
  for (const [source, plain] of Object.entries(pairs)) {
    // Expressions over rows visit all 100 of them, so they run fewer times to keep the benchmark
    // short.
    const times = source.includes('rows') ? 500 : 20_000;
    const measured = await medianMs(repeat(times, () => evaluate(source, context)));
    // If the function needs 0.2 ms for its runs, the expression may take 6 ms for as many.
    const limit = 30 * (await medianMs(repeat(times, () => plain(state))));
    figures.push({ name: source, measured, limit, unit: 'ms' as const });
  }

  // The index makes each text and its second expression distinct, while the first expression is
  // the same in all of them.
  const texts = Array.from(
    { length: 1000 },
    (_, i) => `${i}: {{ state.user.name }} has {{ state.count + ${i} }} items`,
  );
  const measured = await medianMs(() => {
    for (const text of texts) kept = interpolate(text, context);
  });
  figures.push({ name: 'a page of 1,000 templates', measured, limit: 4, unit: 'ms' as const });
  // This read makes the stored results observable, which is what keeps the work above from being
  // dropped.
  return kept === undefined ? [] : figures;
};

export default bench;
