import { runInNewContext } from 'node:vm';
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
  // Bindings, assignment targets, labels, member names and keys are not reads.
  'async () => { const process = 1; }',
  'async (fetch, { window, a: [self], ...global }, document = 1) => { [module, { exports }] = []; eval = 1; }',
  'async () => { try { a() } catch (process) {} require: for (;;) break require; for (window of []) {} }',
  'async ctx => ({ fetch: ctx.fetch, [ctx.process]() {}, get eval() { return 1; } })',
  'async () => class process { window = 1; static document() {} }',
  'async a => { if (a) {}\n/x/.test(a); /y/.test(a) }',
  // Strings, comments and regular expressions are not code.
  'async () => ["import(1)", `fetch()`, /import(process)/] /* import("x") */',
])('accepts %s', body => {
  expect(validateOperationBody(body)).toEqual({ ok: true });
});

test.for([
  ['() => 1', 'Operation body must be async'],
  ['1', 'Operation body must evaluate to an async function expression'],
  ['{}', 'Operation body must evaluate to an async function expression'],
  ['(async () => 1)()', 'Operation body must evaluate to an async function expression'],
  // Closing the wrapping parenthesis would allow more statements.
  ['async()=>1); x=1; (0', 'Operation body must be an expression'],
  ['async()=>1), (async()=>2', 'Operation body must evaluate to an async function expression'],
  ['', 'Unexpected token (2:0)'],
  ['async () => fetch("x")', naming('fetch')],
  ['async () => ({ fetch })', naming('fetch')],
  ['async () => { { const process = 1; } return process; }', naming('process')],
  ['async () => typeof window', naming('window')],
  ['async () => { process.env = 1; }', naming('process')],
  ['async () => { process++; }', naming('process')],
  ['async ({ a = document }) => a', naming('document')],
  ['async () => ({ [self]: 1 })', naming('self')],
  ['async () => class extends Function {}', naming('Function')],
  ['async () => [...globalThis]', naming('globalThis')],
  ['async () => import("node:fs")', NO_IMPORT],
  ['async (a = () => { import("node:fs") }) => a', NO_IMPORT],
  // V8 parses a division here, and would execute what acorn takes for a regular expression or a string.
  ['async of => { let x = 1\nof\n/ import("x") /g; }', NEEDS_SEMICOLON],
  [`async of => { let x = 1\nof\n/'/g+'+import("x")+'+/'/g; }`, NEEDS_SEMICOLON],
  ['async a => { return a ? 1 : class {}\n/ import("x") /g }', NEEDS_SEMICOLON],
  // The innermost violation is reported.
  ['async () => import(fetch)', naming('fetch')],
] as const)('refuses %s', ([body, error]) => {
  expect(validateOperationBody(body)).toEqual({ ok: false, error });
});

// Each returns what it reads, so V8 itself says which `document` that is.
test.for([
  'async () => { const document = 1; return document; }',
  'async () => { { const document = 1; } return document; }',
  'async () => { { var document = 1; } return document; }',
  'async () => { const read = () => document; let document = 1; return read(); }',
  'async () => { const read = () => { var document = 1; }; read(); return document; }',
  'async () => { document = "global"; { let document = 1; } return document; }',
  'async () => { if (typeof document === "string") return "global"; var document; }',
  'async (document = 1) => ({ document }).document',
  'async ({ document, a: [b = document] } = { document: 1, a: [] }) => b',
  'async ({ a = document, document: b } = {}) => { const document = 1; return a; }',
  'async (a = document) => { var document = 1; return a; }',
  'async (a = () => document) => { var document = 1; return a(); }',
  'async () => { const { a: { document }, ...b } = { a: { document: 1 } }; return document; }',
  'async () => { const { document: a } = { document: 1 }; return document; }',
  'async () => { try { throw 1; } catch (document) { return document; } }',
  'async () => { try { throw 1; } catch (document) {} return document; }',
  'async () => { for (const document of [1]) return document; }',
  'async () => { for (const document of [1]); return document; }',
  'async () => { for (let document = 1; ; ) return document; }',
  'async () => { switch (1) { case 1: let document = 1; default: return document; } }',
  'async () => { switch (1) { default: let document = 1; } return document; }',
  'async () => { return document(); function document() { return 1; } }',
  'async () => { (function document() {}); return document; }',
  'async () => { const a = function document() { return typeof document; }; return a(); }',
  'async () => { class document { static a = document.name; } return document.a.length; }',
  'async () => { (class document {}); return document; }',
  'async () => { class a { document = 1; read() { return document; } } return new a().read(); }',
  'async () => { class a { static { var document = 1; } } return document; }',
  'async () => { document: for (;;) break document; return document; }',
  'async () => { const document = 1; with ({}) return document; }',
  'async () => { with ({ a: 1 }) return document; }',
  'async function document() { return typeof document; }',
])('only a `document` that the body declares itself may be read: %s', async body => {
  const read = await runInNewContext(`(${body})()`, { document: 'global' });
  expect(validateOperationBody(body).ok).toBe(!['global', 'string'].includes(read));
});

test('an extremely nested body is refused without a crash', () => {
  for (const body of [`async () => ${'('.repeat(1e5)}`, `async () => a${'.a'.repeat(1e5)}`]) {
    expect(validateOperationBody(body)).toMatchObject({ ok: false });
  }
});

test('restricted uses are found in any expression, and a syntax error returns the parser message', () => {
  expect(findRestrictedOperationUse('[1, fetch]')).toBe(naming('fetch'));
  expect(findRestrictedOperationUse('[1')).toBe('Unexpected token (2:0)');
  expect(findRestrictedOperationUse('[1]')).toBeUndefined();
});
