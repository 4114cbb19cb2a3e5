import { afterEach, expect, test, vi } from 'vitest';
import { AccessorRecord, type EvalContext } from './context.ts';
import { evaluate, parse } from './evaluate.ts';
import { HOST_STEPS } from './work.ts';

const warn = vi.spyOn(console, 'warn').mockReturnValue();
afterEach(() => void warn.mockClear());

const none = undefined;
const rows = [
  { name: 'Anna', age: 34, price: 2, done: true },
  { name: 'Ben', age: 9, price: null },
  { name: 5, age: 18, price: '3', done: false },
];
const context = {
  state: { rows, list: [3, 1, 2], user: { name: 'Kim', 'a b': 1, count: 7 }, nul: null, field: 'age' },
  collection: new AccessorRecord(['todos'], name => (name === 'todos' ? rows : [])),
  this: { name: 'outer' },
} as EvalContext;

const cases: [source: string, value: unknown][] = [
  // Members and indexes: own fields only, through any gap.
  ['state.user.name', 'Kim'],
  ['state.a.b.c', none],
  ['state.nul.x[0]', none],
  ["state.user['a b'] + state.user.count", 8],
  ['[constructor, __proto__, state.constructor, state.user.toString]', [none, none, none, none]],
  ["[state.list['concat'], state.list.map, 'x'.trim, 'x'['at'], (5).constructor]", [none, none, none, none, none]],
  ["{__proto__: 5}.__proto__ + {'__proto__': 1, a: 1}['a']", 6],
  ["[state.list.count, state.list.length, 'ab'.count, 'ab'.first]", [3, 3, 2, none]],
  ['[state.list.first, state.list.last, [].first, [].last]', [3, 2, none, none]],
  ["[state.list[0], state.list['1'], state.list[[2]], state.list['length']]", [3, 1, 2, 3]],
  ["[state.list[1.5], state.list['01'], state.list[-1], state.list['first']]", [none, none, none, none]],
  ["['abc'[1], 'abc'[3], 5[0]]", ['b', none, none]],
  ["[''.length, ''['length'], ''.length == 0]", [0, 0, true]],
  ["[collection.todos.count(), collection['todos'].length, collection.other]", [3, 3, []]],
  ['[collection, 1] | json', JSON.stringify([{ todos: rows }, 1])],
  ['{a: 1, b: 2, a: 3} | json', '{"a":3,"b":2}'],

  // Conversions and operators.
  ["['n: ' + 5, 'x' + null + missing, 1 + null, 1 + '2', true + 1]", ['n: 5', 'x', 1, '12', 2]],
  ['[[1, null, [2]] + 3, {} + 1, [] + null, [1] + missing]', ['1,,23', '[object Object]1', 'null', '1undefined']],
  ["['0x10' * 1, ' 5 ' - 0, '' * 1, '5px' * 1, {} * 1, [7] * 1]", [16, 5, 0, Number.NaN, Number.NaN, 7]],
  ["{toString: 1, valueOf: 2, length: 3} + ''", '[object Object]'],
  ["[1 == '1', null == missing, {a: 1} == {a: 1}, 0 / 0 == 0 / 0]", [false, false, false, false]],
  ['[state.list == state.list, 0 == -0, 1 != 1]', [true, true, false]],
  ["['10' < '9', 10 < '9', missing < 1, missing >= 1, [2] > '10', null <= 0]", [true, false, false, false, true, true]],
  ["[0 || 'n/a', 0 ?? 'n/a', '' && x, null ?? 1]", ['n/a', 0, '', 1]],
  ["[!'0', ![], !{}, !'', 5.5 % 2, -5 % 3, 1 / 0]", [false, false, false, true, 1.5, -2, Number.POSITIVE_INFINITY]],
  ['1 / -null', Number.NEGATIVE_INFINITY],
  ['state.a ? nosuch() : 1 ?? nosuch()', 1],

  // Projections bind `this` to each element and leave the rest of the context alone.
  ['state.rows.filter(this.done).map(this.name)', ['Anna']],
  ['[1, null].map(this.value)', [1, null]],
  ['[[1, 2], [3]].map(this.length)', [2, 1]],
  ['[[[1], [2, 3]]].map(this.map(this.length)).first', [1, 2]],
  ['state.list.map(state.field) + this.name', 'age,age,ageouter'],
  ["state.rows.map('age')", [34, 9, 18]],
  ["'abc'.map(this.name)", none],

  // Methods.
  ['[missing.trim(), missing.count(), {count: 5}.count(), {first: 5}.first(), (5).length()]', [none, 0, 0, none, 0]],
  [
    "[state.rows.sum('price'), state.rows.avg('price'), [].avg('x'), [1, 2].sum(), state.rows.sum('name')]",
    [5, 5 / 3, 0, 0, Number.NaN],
  ],
  ["state.rows.filter('age', '>=', 18).map('age')", [34, 18]],
  ["state.rows.filter('name', 'contains', 'n').map('name')", ['Anna', 'Ben']],
  ["[state.rows.filter('done').count, state.rows.filter('name', 'like', 'x').count]", [0, 0]],
  ["state.rows.filter('name', 'constructor', 'x')", []],
  ['[state.list.concat([4]).count, state.list.concat(5) == state.list]', [4, true]],
  ["['abc'.includes(), 'abc'.indexOf('c'), [1, 2].indexOf('1'), [0 / 0].includes(0 / 0)]", [true, 2, -1, true]],
  ["[[0 / 0].indexOf(0 / 0), ' a\u00a0\ufeff'.trim(), 'ß'.toUpperCase(), (5).trim()]", [-1, 'a', 'SS', none]],

  // Functions, `Math` and filters.
  ['[range(2.9), range(-1), range(), range(1 / 0).count, range(50000).last]', [[0, 1], [], [], 10000, 9999]],
  ['[Math.PI, Math.pi, Math.floor]', [Math.PI, none, none]],
  [
    '[Math.round(-2.5), Math.min(), Math.max(1, missing), Math.pow(2, 3), Math.constructor]',
    [-2, Number.POSITIVE_INFINITY, Number.NaN, 8, none],
  ],
  ["[1234.5 | currency, -1234.5 | currency, -0.4 | currency, 'abc' | currency]", ['¥1,235', '-¥1,235', '-¥0', 'abc']],
  ['[null | currency, missing | currency, missing | number]', ['¥0', none, none]],
  ["[0 | date, 'not a date' | date, {} | date]", ['', 'not a date', '[object Object]']],
  ['1782000000000 | date', new Date(1782000000000).toLocaleDateString()],
  ['1234.5678 | number', (1234.5678).toLocaleString()],
  ["[missing | json, {b: 1, a: missing} | json, [missing, 1 / 0, 'a'] | json]", [none, '{"b":1}', '[null,null,"a"]']],
  ["['x' | upper | default, missing | upper, null | default, 0 | default]", ['X', '', '', 0]],
];

test.each(cases)('%s', (source, expected) => {
  expect(evaluate(source, context)).toEqual(expected);
  expect(warn.mock.calls).toEqual([]);
});

const sideEffect = (name: string) =>
  `'${name}()' has side effects and may only be called from action values (state.set / assign / operation.call params / agent.invoke prompt), not from render-time expressions (showIf, source, component prop templates).`;

test.each([
  ['nosuch(alsoNot())', "Unknown function 'nosuch'. Did you mean a method call (obj.nosuch(...))?"],
  ['toString()', "Unknown function 'toString'. Did you mean a method call (obj.toString(...))?"],
  ['random(nosuch())', sideEffect('random')],
  ['[1].map(randomInt(1, 5))', sideEffect('randomInt')],
  [
    'Math.cbrt(nosuch())',
    "Unknown Math function 'Math.cbrt'. Allowed: floor, ceil, round, trunc, sign, abs, sqrt, pow, min, max.",
  ],
  ['missing.foo(nosuch())', "Method 'foo' is not allowed"],
  ['state.list.constructor()', "Method 'constructor' is not allowed"],
  ['1 | constructor', "Unknown filter 'constructor'"],
  ['alsoNot() | nosuch', "Unknown function 'alsoNot'. Did you mean a method call (obj.alsoNot(...))?"],
  ['a b', "Unexpected token 'b'"],
])('%s gives no value and one line', (source, message) => {
  expect([evaluate(source, context), evaluate(`{{ ${source} }}`, context)]).toEqual([none, none]);
  const line = [`[kivo] expr error in '${source}': ${message}`];
  expect(warn.mock.calls).toEqual([line, line]);
});

test('side effects run in the dispatch phase', () => {
  const dispatching: EvalContext = { ...context, __phase: 'dispatch' };
  expect(evaluate('[randomInt(1, 1), randomInt("a", 5), randomInt(5, missing)]', dispatching)).toEqual([0, 0, 0]);
  vi.spyOn(Math, 'random').mockReturnValueOnce(0.999).mockReturnValueOnce(0).mockReturnValueOnce(0.5);
  expect(evaluate('[randomInt(1, 7), randomInt(1, 7), random()]', dispatching)).toEqual([6, 1, 0.5]);
});

test('a field named Math hides the functions', () => {
  const hiding = { ...context, Math: { PI: 3, list: [1] } } as EvalContext;
  expect(evaluate('[Math.PI, Math.E, Math.list.count(), Math.count()]', hiding)).toEqual([3, none, 1, 0]);
});

test('only errors of the expression are swallowed', () => {
  const failing = new AccessorRecord([], () => {
    throw new TypeError('store closed');
  });
  expect(() => evaluate('collection.todos', { state: {}, collection: failing })).toThrow('store closed');
  expect(() => parse('{{ state.a }}')).toThrow("Expected object key but got '{'");
});

test.each([
  'range(9999).map(range(9999).map(range(9999)))',
  'range(9999).map([].concat(state.big))',
  `range(9999).map(range(9999).map([${'0, '.repeat(300)}0]))`,
  'range(2).map(range(9999).map({a: state.big}) | json)',
  `range(9999).map(range(9999).map(${'this.value * '.repeat(50)}1).count)`,
  'range(9999).map(range(9999).map(state.long == state.other).count)',
  'state.long.includes(state.part)',
  'state.long.indexOf(state.part)',
  "[{text: state.long}].filter('text', 'contains', state.part)",
  'range(9999).map(state.keyed) | json',
  `[${'1, '.repeat(100_000)}1].count`,
])('%.60s runs out of steps, and not of time or memory', source => {
  const big = Array.from({ length: 30_000 }, (_, index) => index);
  const long = `${'x'.repeat(1e6)}a`;
  const [other, part] = [1e6, 5e5].map(length => `${'x'.repeat(length)}b`);
  const state = { big, long, other, part, keyed: { [long]: 1 } };
  expect(evaluate(source, { state, collection: {} }, HOST_STEPS)).toBe(none);
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/: Expression takes too many steps$/)]]);
});

test('nested projections compile in linear time', () => {
  expect(evaluate(`${'[1].map('.repeat(50)}this.value${')'.repeat(50)}.count`, context, HOST_STEPS)).toBe(1);
});

test('joins of thousands of rows work', () => {
  const state = { rows: Array.from({ length: 5000 }, (_, id) => ({ id })), picked: [...Array(1000).keys()] };
  expect(evaluate('state.rows.filter(state.picked.includes(this.id)).count', { state, collection: {} })).toBe(1000);
  expect(evaluate('range(1500).map(range(1500).filter(this.value == 5).count).last', context)).toBe(1);
  expect(evaluate('range(9999).map(state.rows | json) + nosuch', context)).toContain('Anna');
});

test('texts as long as those in which they are sought cost next to nothing', () => {
  const state = { notes: Array.from({ length: 5000 }, () => ({ text: 'x'.repeat(3000) })), pasted: 'x'.repeat(3001) };
  expect(evaluate("state.notes.filter('text', 'contains', state.pasted).count", { state, collection: {} })).toBe(0);
});

test.each(['state.long + state.long', "[state.long, state.long] + ''", 'state.long | upper'])(
  '%s never exceeds the maximum string length',
  source => {
    expect(evaluate(source, { state: { long: 'ß'.repeat(2 ** 28) }, collection: {} })).toBe(none);
    expect(warn).toHaveBeenCalledTimes(1);
  },
);

test.each([
  ['parentheses', '('.repeat(1e5)],
  ['prefixes', `${'-'.repeat(1e5)}1`],
  ['operators', `1${'+1'.repeat(1e5)}`],
  ['members', `a${'.a'.repeat(1e5)}`],
])('endless %s fail as an expression', (_, source) => {
  expect(evaluate(source, context)).toBe(none);
  expect(warn.mock.calls[0]?.[0]).toMatch(/: Expression is nested too deeply$/);
});
