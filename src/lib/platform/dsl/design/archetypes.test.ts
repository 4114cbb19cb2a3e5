/*
 * Checks the lookups in the archetype catalogs and the rules for desktop design options, then
 * scans the guidance texts of both targets. The first three tests run fixed ids through the
 * resolvers and compare whole results. The last one pulls every name in backticks out of the
 * catalogs and holds it against the component catalog, so guidance can't mention a component or
 * prop value that its target lacks.
 */
import { expect, test } from 'vitest';
import { COMPONENT_CATALOG } from '../components/catalog.ts';
import { ARCHETYPE_CATALOG, archetypePageWidth, getArrangement } from './archetypes.ts';
import { DESIGN_CATALOG } from './design-languages.ts';
import {
  getRarezazArchetype,
  normalizeRarezazDesignOptions,
  RAREZAZ_ARCHETYPE_CATALOG,
  type RarezazArchetype,
  rarezazWindowDefaults,
} from './rarezaz-archetypes.ts';

test('an arrangement may set its own page width', () => {
  // The four ids cover no arrangement, two existing ones and an unknown one. Only `report` changes
  // the width, from wide to default; an unknown id falls back to the archetype's own width instead
  // of failing.
  const widths = [undefined, 'metrics', 'report', 'nosuch'].map(id => archetypePageWidth('dashboard', id));
  expect(widths).toEqual(['wide', 'wide', 'default', 'wide']);
  expect(archetypePageWidth('library', undefined)).toBeUndefined();
  expect(getArrangement('workspace', undefined)).toBeUndefined();
});

test('an arrangement may change the window of its archetype', () => {
  const monitor = { titleBar: 'inset', initial: { w: 1200, h: 760 }, min: { w: 900, h: 560 } };
  // Strict equality also rejects a key that is present but undefined, so `overview` must not carry
  // an empty `vibrancy`.
  expect(rarezazWindowDefaults('monitor', 'overview')).toStrictEqual(monitor);
  // The arrangement's window settings are added to those of the archetype: sizes and title bar
  // stay as they were.
  expect(rarezazWindowDefaults('monitor', 'views')).toStrictEqual({ ...monitor, vibrancy: 'sidebar' });
  expect(rarezazWindowDefaults('transform', 'steps')).toHaveProperty('vibrancy', 'sidebar');
  expect(rarezazWindowDefaults('utility')).toStrictEqual({
    titleBar: 'native',
    initial: { w: 380, h: 520 },
    resizable: false,
  });
  expect(rarezazWindowDefaults('workspace')).toBeUndefined();
});

test('design options of a desktop app differ in arrangement and accent only', () => {
  const document = getRarezazArchetype('document') as RarezazArchetype;
  const arrangements = (...given: (string | undefined)[]) =>
    normalizeRarezazDesignOptions(
      document,
      given.map(arrangement => ({ arrangement })),
    ).options.map(option => option.arrangement);
  // An empty string counts as no arrangement. The second option gets `split` rather than a second
  // `single`, and the third starts again at `single`.
  expect(arrangements(undefined, '', undefined)).toEqual(['single', 'split', 'single']);
  expect(arrangements(undefined, 'split', undefined)).toEqual(['single', 'split', 'single']);
  expect(arrangements('grid')).toEqual(['grid']);

  // Option A has two fields to drop and no arrangement; B needs no change, so it must come back
  // equal and without a note. The empty palette still counts as given.
  const options = [
    { id: 'A', density: 'compact', accent: 20, palette: {} },
    { id: 'B', arrangement: 'split' },
  ];
  expect(normalizeRarezazDesignOptions(document, options)).toEqual({
    options: [{ id: 'A', accent: 20, arrangement: 'single' }, options[1]],
    notes: [
      "option A: dropped palette, density — a desktop app's look is native; options differ in arrangement + accent.",
      'option A: no arrangement given — assigned "single" (document).',
    ],
  });
  // The dropped fields must vanish from the result only, since the caller's own objects are not to
  // be changed.
  expect(options[0]).toHaveProperty('palette');
});

/**
 * Collects strings at any depth. Falsy items are skipped because `Object.values` throws on null
 * and undefined; numbers and `true` have no values of their own and add nothing.
 */
const texts = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : Object.values(value as object).flatMap(item => (item ? texts(item) : []));

test.each([
  ['web', [DESIGN_CATALOG, ARCHETYPE_CATALOG]],
  ['rarezaz', RAREZAZ_ARCHETYPE_CATALOG],
] as const)('the guidance for %s apps names components and props that they have', (target, catalog) => {
  // A component without `targets` belongs to every target.
  const known = COMPONENT_CATALOG.filter(({ targets }) => !targets || targets.includes(target));
  const named = texts(catalog).flatMap(text => Array.from(text.matchAll(/`([^`]+)`/g), match => match[1] as string));
  // The set removes repeats. The filter on its iterator is lazy, so the checks run only when the
  // result is spread in the expectation below, and it can be read just once.
  const wrong = new Set(named).values().filter(name => {
    if (/^[A-Z]\w*$/.test(name)) return !known.some(({ type }) => type === name);
    // For `size: "lg"` this gives the prop `size` and the JSON text `"lg"`. A lone prop name such
    // as `rowActions` doesn't match, leaves both undefined and is not checked.
    const [, prop, value] = /^(\w+): (.+)$/.exec(name) ?? [];
    // One component that accepts the value is enough, whichever component the sentence is about.
    // The value must be valid JSON, or `JSON.parse` throws and the test fails.
    return prop && value && !known.some(({ schema }) => schema.shape[prop]?.safeParse(JSON.parse(value)).success);
  });
  expect([...wrong]).toEqual([]);
});
