/*
 * Checks the wording and grouping of progress steps, mostly against the real message files. The
 * seed decides which variant of a phrase a step gets, so `phrasesOf` collects the wordings over
 * many seeds and the tests look at the resulting set. The last test instead fixes one seed and
 * calls `groupStepsByPhase` directly.
 */
import { expect, test } from 'vitest';
import en from '#messages/en.json' with { type: 'json' };
import ja from '#messages/ja.json' with { type: 'json' };
import zhHans from '#messages/zh-Hans.json' with { type: 'json' };
import { groupStepsByPhase, type ProgressMessages } from './step-phrases.ts';
import { builderToolLabels } from './tool-labels.ts';

/** Every wording that a tool call can get, over enough seeds to reach all variants. */
function phrasesOf(name: string, input: unknown, messages: ProgressMessages = en.builder.progress): string[] {
  const steps = Array.from({ length: 20 }, (_, index) => ({ name, input, seed: `m:${index}` }));
  return [...new Set(groupStepsByPhase(steps, messages).flatMap(({ rows }) => rows.map(row => row.phrase)))];
}

// Several rows cover edge cases. A null input leaves the placeholder empty when no variant can do
// without it. The asset name `$&.png` must come out literally and not act as a replacement
// pattern. `constructor` must not find a member inherited from `Object.prototype`.
test.each([
  ['mcp__kivo__add_component', { component: { type: 'SideNav' } }, 'Adding a side navigation'],
  ['add_component', null, 'Adding a '],
  ['describe_component', { type: 'Hologram' }, 'Looking up how Hologram works'],
  ['describe_pattern', { id: 'empty-state' }, 'Considering whether to add a friendly empty state'],
  ['add_page', { pageId: 'main' }, 'Adding a “main” page'],
  ['set_menu', { label: { en: 'File', ja: 'ファイル' } }, 'Building the “File” menu'],
  ['set_menu', { where: 'tray' }, 'Building the “tray” menu'],
  ['app_asset_promote', { appAssetName: '', builderAssetName: '$&.png' }, 'Using asset “$&.png” in the app'],
  ['mcp__x__constructor', {}, 'Running constructor'],
  ['mcp__a_b__set_agent', { name: 'Coach' }, 'Running mcp__a_b__set_agent'],
])('%s with %j can read "%s"', (name, input, phrase) => {
  expect(phrasesOf(name, input)).toContain(phrase);
});

test('variants that lack a value are avoided, and a tool without a phrase shows its name', () => {
  // Replaces all tool phrases, so `get_spec` has none left and must fall back to its stripped
  // name. The number 7 isn't a usable name, which rules out the first variant for every seed.
  const messages = { ...en.builder.progress, tools: { set_agent: ['Briefing {name}', 'Briefing an assistant'] } };
  expect(phrasesOf('set_agent', { name: 7 }, messages)).toEqual(['Briefing an assistant']);
  expect(phrasesOf('mcp__kivo__get_spec', {}, messages)).toEqual(['get_spec']);
});

test.each(Object.entries({ en, ja, zhHans }))(
  'all 61 tools have phrases in %s whose placeholders are filled',
  (_, all) => {
    const fields = ['name', 'type', 'id', 'query', 'slug', 'description', 'pageId', 'label', 'appAssetName'];
    // Fills each input field that the labels read with the same mark, so that no placeholder lacks
    // a value. A variant such as `Briefing {name}` must then read `Briefing §`.
    const input = { ...Object.fromEntries(fields.map(field => [field, '§'])), component: { type: '§' } };
    const { progress } = all.builder;
    const tools = Object.entries(builderToolLabels);
    expect(tools).toHaveLength(61);
    for (const [name, { key = name }] of tools) {
      // A tool without a phrase yields "missing" here but its own name from `phrasesOf`, so the
      // comparison fails and reveals the gap.
      const variants = [(progress as ProgressMessages).tools[key] ?? 'missing'].flat();
      expect(phrasesOf(name, input, progress).sort()).toEqual(
        variants.map(text => text.replace(/\{\w+\}/g, '§')).sort(),
      );
    }
  },
);

test('only consecutive steps share a phase, and the seed alone fixes the wording', () => {
  // `Read` belongs to the same phase as `get_spec` and joins its group. `add_collection` ends that
  // run, so the second `get_spec` opens a new group.
  const steps = ['get_spec', 'Read', 'add_collection', 'get_spec'].map(name => ({ name, seed: 'abc' }));
  const groups = groupStepsByPhase(steps, en.builder.progress);
  expect(groups.map(({ phase, rows }) => [phase, rows.length])).toEqual([
    ['understand', 2],
    ['data', 1],
    ['understand', 1],
  ]);
  // FNV-1a of "abc" is 440920331, which selects the third of three variants.
  expect([groups[0]?.rows[0]?.phrase, groups[2]?.rows[0]?.phrase]).toEqual(
    Array(2).fill('Going over the current draft'),
  );
});
