/*
 * Exercises the tolerant load, which puts placeholders where it can, and the strict parse, which
 * throws instead. The tests cover the version, the placeholders and their report, the faults that
 * no placeholder covers, and documents that are too deep, too faulty or merely large. `app` builds
 * small documents around a list of children. Where a test compares its input with an earlier
 * clone, it shows that loading leaves the caller's object alone.
 */
import { describe, expect, test } from 'vitest';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { checkSpecAgainstHost } from '../compatibility/compatibility.ts';
import { SpecValidationError } from '../document/spec-validation-error.ts';
import {
  type DegradedEntry,
  loadSpecEnvelope,
  parseStoredAppSpec,
  SpecEnvelopeUnsupportedError,
  type SpecLoadResult,
} from './load-spec.ts';

const text = { type: 'Text', content: 'Hello' };
const app = (children: unknown[], rest: object = {}) => ({
  version: '0.1',
  meta: { id: 'a', name: 'A' },
  pages: { home: { type: 'Page', children } },
  ...rest,
});
const childrenOf = ({ spec }: SpecLoadResult) => spec.pages.home?.children;
const describeDegraded = (degraded: readonly DegradedEntry[]) =>
  degraded.map(({ kind, path, originalType, reason }) => `${kind} ${path} ${originalType} ${reason}`);

test('a valid app loads unchanged', () => {
  expect(loadSpecEnvelope(REPAIR_DESK)).toEqual({ spec: REPAIR_DESK, degraded: [] });
});

// A version that isn't text counts as none, so the number 0.1 is refused with an empty envelope.
test.each([
  [undefined, ''],
  [null, ''],
  [[], ''],
  [{ version: 0.1 }, ''],
  [{ version: '0.2' }, '0.2'],
])('the version of %j is not read', (document, envelope) => {
  expect(() => loadSpecEnvelope(document)).toThrow(
    expect.objectContaining({
      constructor: SpecEnvelopeUnsupportedError,
      name: 'SpecEnvelopeUnsupportedError',
      envelope,
      message: `spec envelope version '${envelope}' is not supported by this host`,
    }),
  );
});

describe('placeholders', () => {
  test('stand for unknown types and faulty props, and keep the children', () => {
    // The Card's numeric `id` is dropped with its title, while its children stay. "toString" names
    // a member that plain objects inherit, so it must not pass for a known type. A placeholder in
    // the input is itself unknown, and its "Chart" is lost.
    const document = app([
      { type: 'Hologram', id: 'h', showIf: 'state.on', depth: 3, children: [text, { type: 'toString' }] },
      { type: 'Card', id: 5, title: 5, children: [text] },
      { type: '__unknown', originalType: 'Chart', reason: 'props' },
    ]);
    const before = structuredClone(document);
    const result = loadSpecEnvelope(document);
    expect(document).toEqual(before);
    expect(childrenOf(result)).toStrictEqual([
      {
        type: '__unknown',
        originalType: 'Hologram',
        reason: 'type',
        id: 'h',
        showIf: 'state.on',
        children: [text, { type: '__unknown', originalType: 'toString', reason: 'type' }],
      },
      { type: '__unknown', originalType: 'Card', reason: 'props', children: [text] },
      { type: '__unknown', originalType: '__unknown', reason: 'type' },
    ]);
    // Unknown types are marked in one walk before validation, so they precede the Card, whose
    // props fail when the schema is applied.
    expect(describeDegraded(result.degraded)).toEqual([
      'component pages.home.children[0] Hologram type',
      'component pages.home.children[0].children[1] toString type',
      'component pages.home.children[2] __unknown type',
      'component pages.home.children[1] Card props',
    ]);
  });

  test('stand for unknown actions; an invalid known action replaces its component', () => {
    const button = (...onClick: object[]) => ({ type: 'Button', label: 'Go', onClick });
    // The unknown kind is replaced on its own and its button survives. The known `state.set`
    // without a `value` gets no such placeholder, so the button around it is replaced.
    const result = loadSpecEnvelope(
      app([button({ type: 'dance', tempo: 3 }), button({ type: 'state.set', target: 'a' })], {
        session: { onCreate: [{ type: '__unsupported', originalType: 'sing' }] },
      }),
    );
    expect(childrenOf(result)).toEqual([
      button({ type: '__unsupported', originalType: 'dance' }),
      { type: '__unknown', originalType: 'Button', reason: 'props' },
    ]);
    expect(result.spec.session?.onCreate).toEqual([{ type: '__unsupported', originalType: '__unsupported' }]);
    expect(describeDegraded(result.degraded)).toEqual([
      'action pages.home.children[0].onClick[0] dance type',
      'action session.onCreate[0] __unsupported type',
      'component pages.home.children[1] Button props',
    ]);
  });

  test('replace at most 64 nodes for their props', () => {
    // Each `Text` lacks its content. With 65, the first pass replaces 64, the next has a limit of
    // 0 and replaces none, and the remaining error is thrown.
    const faulty = (count: number) => app(Array(count).fill({ type: 'Text' }));
    expect(loadSpecEnvelope(faulty(64)).degraded).toHaveLength(64);
    expect(() => loadSpecEnvelope(faulty(65))).toThrow(SpecValidationError);
  });
});

// Outside the pages nothing is replaced. A root becomes a placeholder, which is still no Page, so
// the path ends in `type` even when `width` was at fault. The Card's placeholder keeps the child
// "text", so the same issue returns and can't be repaired again.
test.each<[string, object, string]>([
  [
    'a fault outside the pages',
    app([], { session: { onCreate: [{ type: 'state.set' }] } }),
    'session.onCreate.0.target',
  ],
  ['a root that is no Page', { ...app([]), pages: { home: { type: 'Card', children: [] } } }, 'pages.home.type'],
  ['a faulty root', { ...app([]), pages: { home: { type: 'Page', width: 1, children: [] } } }, 'pages.home.type'],
  ['a child that is no node', app([{ type: 'Card', children: ['text'] }]), 'pages.home.children.0.children.0'],
])('%s makes the load fail', (_, document, path) => {
  const issue = expect.objectContaining({ path: path.split('.').map(step => (/^\d+$/.test(step) ? +step : step)) });
  expect(() => loadSpecEnvelope(document)).toThrow(
    expect.objectContaining({ name: 'SpecValidationError', issues: expect.arrayContaining([issue]) }),
  );
});

describe('an excessively nested document', () => {
  const LEVELS = 100_000;
  // With two levels, "[" and "]" would give [[[]]].
  const nested = (open: string, close: string) => JSON.parse(`${open.repeat(LEVELS)}[]${close.repeat(LEVELS)}`);
  test.each<[field: string, document: object]>([
    ['pages', app([nested('{"type":"Column","children":[', ']}')])],
    ['pages', app([nested('{"type":"Hologram","children":[', ']}')])],
    ['meta', app([], { meta: { id: 'a', name: 'A', rarezaz: { tray: { menu: nested('[{"items":', '}]') } } } })],
    ['session', app([], { session: { initialState: { a: nested('[', ']') } } })],
    ['agents', app([], { agents: nested('{"allowedOperations":[', ']}') })],
  ])('is refused for its %s', (field, document) => {
    const refusal = expect.objectContaining({
      name: 'SpecValidationError',
      issues: [{ path: [field], message: 'Nested too deeply' }],
    });
    expect(() => parseStoredAppSpec(document)).toThrow(refusal);
    expect(() => loadSpecEnvelope(document)).toThrow(refusal);
    // The comparison with the host doesn't refuse such a document; the depth is caught by parsing.
    expect(checkSpecAgainstHost(document).report.ok).toBe(true);
  });
});

test('a session block inside a page moves to the top, unless one is there', () => {
  const pages = {
    one: { type: 'Page', children: [] },
    two: { type: 'Page', children: [], session: { mode: 'single' } },
  };
  const stored = { ...app([]), pages };
  const before = structuredClone(stored);
  const spec = parseStoredAppSpec(stored);
  expect(spec.session).toEqual({ scope: 'app', mode: 'single' });
  // The block is copied to the top, and validation then drops the one left in the page.
  expect(spec.pages.two).not.toHaveProperty('session');
  expect(stored).toEqual(before);
  // Even an empty block at the top counts, so the page's "single" isn't taken over.
  expect(parseStoredAppSpec({ ...stored, session: {} }).session).toEqual({ scope: 'app' });
  expect(() => parseStoredAppSpec(app([{ type: 'Hologram' }]))).toThrow(SpecValidationError);
});

test('a document with more faults than can be listed is refused', () => {
  // Gives the keys 0 to 149999, each with the value 0, which is no valid field definition.
  const schema = Object.fromEntries(Array(150_000).fill(0).entries());
  const document = app([], { data: { collections: { a: { schema } } } });
  const refusal = "The app's document is not valid: document: Too many invalid values";
  expect(() => parseStoredAppSpec(document)).toThrow(refusal);
  expect(() => loadSpecEnvelope(document)).toThrow(refusal);
});

test('an app that was installed before a limit of its size still opens', () => {
  // 20,000 rows of 14 fields make 280,000 values, more than the faults in the test above, but all
  // valid.
  const seed = Array(20_000).fill(Object.fromEntries('abcdefghijklmn'.split('').entries()));
  const document = app([], { data: { collections: { a: { schema: {}, seed } } } });
  expect(parseStoredAppSpec(document).data?.collections?.a?.seed).toHaveLength(20_000);
  expect(loadSpecEnvelope(document).degraded).toEqual([]);
});
