import { expect, test } from 'vitest';
import { findRestrictedOperationUse, validateOperationBody } from './operation-body.ts';

const naming = (name: string) =>
  `Operation body cannot reference '${name}'. Use ctx.operations['platform.http.request'] for external APIs and platform operations for host capabilities.`;
const NO_IMPORT = 'Operation body cannot use dynamic import(); call platform operations instead';
const NEEDS_SEMICOLON = 'Operation body needs a semicolon before a statement that begins with a regular expression';

test.for([
  'async () => 1',
  '  async function named(params, ctx) { return ctx.db.query(params); }  ',
  'async () => 1 // a comment on the last line',
  // Names that are bound, assigned or labels, and names of members and keys.
  'async () => { const process = 1; }',
  'async (fetch, { window, a: [self], ...global }, document = 1) => { [module, { exports }] = []; eval = 1; }',
  'async () => { try { a() } catch (process) {} require: for (;;) break require; for (window of []) {} }',
  'async ctx => ({ fetch: ctx.fetch, [ctx.process]() {}, get eval() { return 1; } })',
  'async () => class process { window = 1; static document() {} }',
  'async a => { if (a) {}\n/x/.test(a); /y/.test(a) }',
  // No code: the word in texts, comments and patterns.
  'async () => ["import(1)", `fetch()`, /import(process)/] /* import("x") */',
])('accepts %s', body => {
  expect(validateOperationBody(body)).toEqual({ ok: true });
});

test.for([
  ['() => 1', 'Operation body must be async'],
  ['1', 'Operation body must evaluate to an async function expression'],
  ['{}', 'Operation body must evaluate to an async function expression'],
  ['(async () => 1)()', 'Operation body must evaluate to an async function expression'],
  // Closing the parenthesis would let further text run.
  ['async()=>1); x=1; (0', 'Operation body must be an expression'],
  ['async()=>1), (async()=>2', 'Operation body must evaluate to an async function expression'],
  ['', 'Unexpected token (2:0)'],
  ['async () => fetch("x")', naming('fetch')],
  ['async () => ({ fetch })', naming('fetch')],
  ['async () => { const process = 1; return process; }', naming('process')],
  ['async () => typeof window', naming('window')],
  ['async () => { process.env = 1; }', naming('process')],
  ['async () => { process++; }', naming('process')],
  ['async ({ a = document }) => a', naming('document')],
  ['async () => ({ [self]: 1 })', naming('self')],
  ['async () => class extends Function {}', naming('Function')],
  ['async () => [...globalThis]', naming('globalThis')],
  ['async () => import("node:fs")', NO_IMPORT],
  ['async (a = () => { import("node:fs") }) => a', NO_IMPORT],
  // The engine reads a division here, and runs what the parser takes for a pattern or a text.
  ['async of => { let x = 1\nof\n/ import("x") /g; }', NEEDS_SEMICOLON],
  [`async of => { let x = 1\nof\n/'/g+'+import("x")+'+/'/g; }`, NEEDS_SEMICOLON],
  ['async a => { return a ? 1 : class {}\n/ import("x") /g }', NEEDS_SEMICOLON],
  // The innermost offence is named.
  ['async () => import(fetch)', naming('fetch')],
] as const)('refuses %s', ([body, error]) => {
  expect(validateOperationBody(body)).toEqual({ ok: false, error });
});

test('a body that is nested beyond measure is refused, not a crash', () => {
  for (const body of [`async () => ${'('.repeat(1e5)}`, `async () => a${'.a'.repeat(1e5)}`]) {
    expect(validateOperationBody(body)).toMatchObject({ ok: false });
  }
});

test('uses are found in any expression, and a text that does not parse answers the parser’s message', () => {
  expect(findRestrictedOperationUse('[1, fetch]')).toBe(naming('fetch'));
  expect(findRestrictedOperationUse('[1')).toBe('Unexpected token (2:0)');
  expect(findRestrictedOperationUse('[1]')).toBeUndefined();
});
