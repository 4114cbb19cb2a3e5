/*
 * Checks how templates resolve against one small shared context, and how reads of an identifier
 * are found without evaluating anything. A failed expression shows up as a console warning, so the
 * first table counts warnings beside the resolved value. Deep resolution is tested by object
 * identity, because callers rely on it to see that nothing changed.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { EvalContext } from './context.ts';
import { valueReferencesIdentifier } from './references.ts';
import { interpolate, resolveValueDeep } from './templates.ts';

/**
 * Keeps the warnings out of the test output and counts them. The count is shared, so it has to be
 * cleared after each case.
 */
const warn = vi.spyOn(console, 'warn').mockReturnValue();
afterEach(() => void warn.mockClear());

const items = [1, null, ['b']];
const context: EvalContext = { state: { items, user: { a: 1 }, a: 1, b: 2 }, collection: {} };

// Inside other text a segment ends at its first "}}": "{{ {a: {b: 1}}.a.b }}" is cut to "{a: {b:
// 1", which fails once and leaves ".a.b }}" as text.
test.each<[template: unknown, value: unknown, failures?: number]>([
  ['{{ state.items }}', items],
  [' \n{{state.user}}\n', context.state.user],
  ['Items: {{ state.items }}, {{ state.user }}', 'Items: 1,,b, [object Object]'],
  ['{{ 0 }}', 0],
  ['n={{ 0 }}{{ false }} {{ null }}{{ missing }} b', 'n=0false  b'],
  ['{{state.a}} x {{state.b}}', '1 x 2'],
  ['{{ {a: {b: 1}} }}', { a: { b: 1 } }],
  ['Total: {{ {a: {b: 1}}.a.b }}', 'Total: .a.b }}', 1],
  ['a {{ }} b {{ state.a }}', 'a  b 1', 1],
  ['a {{ nosuch() }} {{ state.b }}', 'a  2', 1],
  ['{{ nosuch() }}', undefined, 1],
  ['{{ x', '{{ x'],
  ['{{}}', '{{}}'],
  ['state.a', 'state.a'],
  [5, 5],
])('%s', (template, value, failures = 0) => {
  expect(interpolate(template, context)).toEqual(value);
  expect(warn).toHaveBeenCalledTimes(failures);
});

test('deep resolution copies only the path to a changed string', () => {
  const fixed = { list: [1, { text: 'plain' }], date: new Date(0) };
  expect(resolveValueDeep(fixed, context)).toBe(fixed);

  // JSON.parse makes "__proto__" an own key; in an object literal it would set the prototype. The
  // copy must keep it as an own field, in its place.
  const params = JSON.parse('{"first":{"x":["y"]},"__proto__":"{{ state.items }}","last":["{{ 1 + 1 }}",{"k":1}]}');
  const resolved = resolveValueDeep(params, context) as typeof params;
  expect(JSON.stringify(resolved)).toBe('{"first":{"x":["y"]},"__proto__":[1,null,["b"]],"last":[2,{"k":1}]}');
  expect(resolved.first).toBe(params.first);
  // The list around this record is copied because its first item changed, yet the record itself is
  // still shared.
  expect(resolved.last[1]).toBe(params.last[1]);
  expect(params.last[0]).toBe('{{ 1 + 1 }}');
});

test.each([
  ['{{ now - state.startedAt }}', true],
  ['a {{ }} {{ {a: [-f(x[now])]} }}', true],
  ["{{ now() }} {{ 'x' }}", true],
  ['{{ a ? b : c | now }} {{ state.now }} {{ {now: 1} }} now', false],
  ['now > state.until', false],
])('whether %s reads the clock', (text, reads) => {
  expect(valueReferencesIdentifier({ pages: [{ now: 1 }, { text }] }, 'now')).toBe(reads);
  // The empty segment in the second case doesn't parse, and the search skips it silently.
  expect(warn).not.toHaveBeenCalled();
});
