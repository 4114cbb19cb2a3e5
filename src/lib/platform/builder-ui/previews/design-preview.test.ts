/*
 * Checks the specs that `buildDesignPreviewSpec` returns, as data and without rendering them. The
 * `preview` helper merges partial content and option fields over a minimal sample and splits a
 * layout string into the builder's arguments; `nodesOf` then walks the resulting spec to list its
 * components. The broad tests run over every layout in both archetype catalogs, while the later
 * ones pin single results for themes, windows, navigation, calendars, chips and progress values.
 */
import { describe, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { ARCHETYPE_CATALOG } from '#platform/dsl/design/archetypes.ts';
import { RAREZAZ_ARCHETYPE_CATALOG } from '#platform/dsl/design/rarezaz-archetypes.ts';
import { type AppSpec, AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { DESIGN_IDS } from '#platform/dsl/document/design-ids.ts';
import type { DesignPreviewContent, DesignProposal } from '#platform/dsl/document/design-proposals.ts';
import { walkRawSpec } from '#platform/dsl/loading/walk.ts';
import { FULL_SAMPLE, MINIMAL_SAMPLE } from '#test/documents/preview-samples.ts';
import { buildDesignPreviewSpec } from './design-preview.ts';

/** `layout` is "archetype:arrangement", an archetype alone, or empty. */
function preview(layout: string, content: Partial<DesignPreviewContent> = {}, option: Partial<DesignProposal> = {}) {
  // An empty layout splits into one empty string, which becomes undefined in the call below and so
  // selects the design-language body. An archetype alone leaves the arrangement undefined, which
  // gives its first one.
  const [archetype, arrangement] = layout.split(':');
  const proposal = { id: 'A', name: 'A', signature: 'A', arrangement, ...option } as const;
  return buildDesignPreviewSpec({ ...MINIMAL_SAMPLE, ...content }, proposal, archetype || undefined);
}

function nodesOf(spec: AppSpec, type?: string): ComponentNode[] {
  const nodes: ComponentNode[] = [];
  walkRawSpec(spec, { component: node => void nodes.push(node) });
  return nodes.filter(node => !type || node.type === type);
}

/**
 * Derived from the catalogs, so a newly listed arrangement is covered by the tests below without
 * an edit here.
 */
const LAYOUTS = [...ARCHETYPE_CATALOG, ...RAREZAZ_ARCHETYPE_CATALOG].flatMap(({ id, arrangements }) =>
  arrangements.map(arrangement => `${id}:${arrangement.id}`),
);

describe.each([
  ['full', FULL_SAMPLE],
  ['minimal', MINIMAL_SAMPLE],
])('with a %s sample', (_, sample) => {
  test('every arrangement and design language gives a valid document with unique ids and the state it reads', () => {
    const specs = [
      ...LAYOUTS.map(layout => preview(layout, sample)),
      ...DESIGN_IDS.map(design => preview('', sample, { design })),
    ];
    for (const spec of specs) {
      // Equality, because validation strips unknown props silently.
      expect(AppSpecSchema.parse(spec).pages).toEqual(spec.pages);
      const ids = nodesOf(spec).map(node => node.id);
      // The extra undefined catches missing ids as well as repeated ones. Ids a and b give a set
      // of 3, which is 2 + 1; a and a, or a and undefined, give 2 and fail.
      expect(new Set([...ids, undefined]).size).toBe(ids.length + 1);
      // Only the first key of a path is checked: "state.items.first" asks for `items`.
      for (const [, key] of JSON.stringify(spec.pages).matchAll(/state\.(\w+)/g))
        expect(spec.session?.initialState).toHaveProperty(String(key));
    }
  });
});

test('no arrangement falls back to the template of another', () => {
  // `indexOf` finds the first equal body, so a layout that repeats an earlier one gets a different
  // index and is listed in the failure.
  const bodies = LAYOUTS.map(layout => JSON.stringify(preview(layout, FULL_SAMPLE).pages.main?.children));
  expect(LAYOUTS.filter((_, index) => bodies.indexOf(String(bodies[index])) !== index)).toEqual([]);
});

test('a preview is the same whatever was built before, and an unknown arrangement is the first', () => {
  const first = preview('library:table');
  preview('store:menu');
  expect(preview('library:nonsense')).toEqual(first);
  expect(first.pages.main?.children[0]?.id).toBe('dp-1');
});

test('the theme and the page width follow option, arrangement and archetype', () => {
  expect(preview('workspace').meta.theme).toMatchObject({
    preset: 'custom',
    design: 'classic',
    density: 'compact',
    palette: { hue: 220 },
  });
  // The option's "regular" wins over the archetype's "compact", and is then left out of the theme
  // as the default.
  expect(preview('workspace', {}, { density: 'regular' }).meta.theme).not.toHaveProperty('density');
  const widths = [preview('assistant:chat'), preview('assistant:split'), preview('', {}, { design: 'magazine' })];
  expect(widths.map(spec => spec.pages.main?.width)).toEqual(['narrow', 'wide', 'narrow']);
});

test('a desktop option gets its accent and the window of its arrangement', () => {
  expect(preview('transform:steps', {}, { accent: 140 }).meta).toMatchObject({
    theme: { accent: 140 },
    rarezaz: { window: { vibrancy: 'sidebar' } },
  });
  const { theme, rarezaz } = preview('utility', {}, { accent: 'system' }).meta;
  expect([theme, rarezaz?.window]).toEqual([
    { preset: 'rarezaz-native' },
    { titleBar: 'native', initial: { w: 380, h: 520 } },
  ]);
});

test("an option's own components replace the template, unless one is invalid", () => {
  const text = { type: 'Text', content: 'x' };
  // The same text object is used twice, plus once as a copy with its own id, which must survive
  // and use up no number.
  const main = [{ type: 'Tabs', tabs: [{ label: 'a', children: [text, { ...text, id: 'own' }] }] }, text];
  const framed = preview('tool', { navItems: ['a', 'b'] }, { main, nav: 'side' });
  expect(nodesOf(framed).map(node => node.id)).toEqual([
    'design-preview-page',
    'dp-1',
    'dp-main-1',
    'dp-main-2',
    'own',
    'dp-main-3',
  ]);
  expect(nodesOf(framed, 'SideNav')[0]?.links).toEqual([
    { label: 'a', to: 'main' },
    { label: 'b', to: '#area-1' },
  ]);
  expect(text).not.toHaveProperty('id');
  // One invalid node discards the whole list, not just itself.
  expect(preview('tool', {}, { main: [text, { type: 'Text' }], nav: 'top' })).toEqual(preview('tool'));
});

test('calendars place items by the time that their detail starts with', () => {
  const items = [{ title: 'A', detail: '9:30 early' }, { title: 'B', detail: '14:00 · late' }, { title: 'C' }];
  const week = preview('schedule:week', { items }).session?.initialState?.week as { t: string }[][];
  const places = week.flatMap(row =>
    row.flatMap(({ t }, day) => (/^[ABC]$/.test(t) ? `${t} ${row[0]?.t} ${day}` : [])),
  );
  expect(places).toEqual(['A 09:00 1', 'C 14:00 2', 'B 14:00 3']);

  const bookings = nodesOf(preview('schedule:resources', { items }), 'Card');
  // The 9:30 item sits in the 09:00 slot here and in the week, while the day view below keeps
  // 09:30.
  expect(bookings.map(card => card.description)).toEqual(['09:00 · early', '14:00 · late', '11:00']);

  const times = nodesOf(preview('schedule:day', { items }), 'Text').filter(node => /^\d\d:/.test(String(node.content)));
  expect(times.map(node => node.content)).toEqual(['09:00', '09:30', '10:00', '14:00', '14:00']);
});

// Chips come out only where two distinct tags occur and one of them repeats; all-different tags or
// a single shared tag give none.
test.each([
  [['A1', 'B2', 'C3'], undefined],
  [
    ['Work', 'Home', 'Work'],
    ['Work', 'Home'],
  ],
  [['Work', 'Work'], undefined],
])('the tags %j give the chips %j', (tags, options) => {
  const spec = preview('gallery:wall', { items: tags.map(tag => ({ title: 'x', tag })) });
  expect(nodesOf(spec, 'RadioGroup')[0]?.options).toEqual(options);
});

// A zero maximum is raised to 1, and text without numbers gives 32 of 50.
test.each([
  ['18 / 40', 18, 40],
  ['0/0', 0, 1],
  ['many', 32, 50],
])('a sign-up with the stat "%s" shows %i of %i', (stat, value, max) => {
  const spec = preview('collect:signup', { stats: [{ label: 'Booked', value: stat }] });
  expect(nodesOf(spec, 'Progress')).toMatchObject([{ value, max }]);
});
