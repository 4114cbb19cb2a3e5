/*
 * Checks how a setting string turns namespaces on, how a log line is rendered and how a secret is
 * shortened. Each logger is built from an explicit setting, so no case depends on the environment.
 */
import { expect, test, vi } from 'vitest';
import { debugFactory, redact } from './debug.ts';

// The word for "all" is matched in lower case after trimming, so `TRUE` is merely a namespace of
// that name.
test.each([
  ['credits, llm-proxy', ['credits', 'llm-proxy']],
  [' true ', ['credits', 'llm-proxy', 'TRUE']],
  ['TRUE', ['TRUE']],
  ['  ', []],
])('KIVO_DEBUG=%j switches on %j', (setting, enabled) => {
  const make = debugFactory(setting);
  expect(['credits', 'llm-proxy', 'TRUE'].filter(name => make(name).enabled)).toEqual(enabled);
});

test('a line carries its namespace, its label and compact data', () => {
  const print = vi.spyOn(console, 'log').mockImplementation(() => {});
  const debug = debugFactory('a')('a');
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  debug('start');
  debug('none', null);
  debug('data', { n: [1, 2] });
  // `JSON.stringify` throws on the cycle, so the text falls back to `String(data)`.
  debug('loop', loop);
  debugFactory('a')('b')('silent');
  expect(print.mock.calls.flat()).toEqual([
    '[a] start',
    '[a] none null',
    '[a] data {"n":[1,2]}',
    '[a] loop [object Object]',
  ]);
  print.mockRestore();
});

test('a secret is logged by its length and a hash only', () => {
  expect(redact('abc')).toBe('len=3 sha=ba7816bf');
  expect([redact(''), redact(null), redact(undefined)]).toEqual(['<none>', '<none>', '<none>']);
});
