/*
 * Pins down, row by row, which fonts a theme ends up with and how much of a design option's name
 * counts as a label.
 */
import { expect, test } from 'vitest';
import type { AppTheme } from '../document/app-theme.ts';
import { resolveThemeFonts, stripOptionLabelPrefix } from './design-languages.ts';

// Presets other than `custom` and `default` get no fonts from the design: with `midnight`,
// `magazine` adds nothing. A font set on the theme itself still counts under such a preset, and
// body and heading are resolved separately.
test.each<[theme: AppTheme | undefined, body: string | undefined, heading: string | undefined]>([
  [{ preset: 'custom', design: 'magazine' }, 'inter', 'fraunces'],
  [{ preset: 'midnight', design: 'magazine' }, undefined, undefined],
  [{ preset: 'rarezaz-native', design: 'magazine', fontId: 'lora' }, 'lora', undefined],
  [{ preset: 'default', design: 'terminal', displayFontId: 'playfair' }, undefined, 'playfair'],
  [{ preset: 'default', design: 'cozy', fontId: 'lora' }, 'lora', 'jakarta'],
  [undefined, undefined, undefined],
])('fonts of %j', (theme, fontId, displayFontId) => {
  expect(resolveThemeFonts(theme)).toEqual({ fontId, displayFontId });
});

// A label goes only if its letter equals the id and no Latin letter or digit follows, so "Option
// Coral" stays whole. Where nothing would remain, as with "Option C" or an empty pair of quotes,
// the full name is returned.
test.each([
  ['方案A：晨光手帐', 'A', '晨光手帐'],
  ['方案 B晨光', 'B', '晨光'],
  [' option b - Quiet Ledger ', 'B', 'Quiet Ledger'],
  ['プランC「 静かな帳簿 」', 'C', '静かな帳簿'],
  ['“Quiet Ledger"', 'A', 'Quiet Ledger'],
  ['Option C', 'C', 'Option C'],
  ['Option A: North', 'B', 'Option A: North'],
  ['Option Coral', 'C', 'Option Coral'],
  ['「」', 'A', '「」'],
] as const)('the name in %s (%s)', (name, id, bare) => {
  expect(stripOptionLabelPrefix(name, id)).toBe(bare);
});
