/*
 * Checks the values derived from a palette: tokens, chart colours and motion. The expected colours
 * are written out in full, so a change to a recipe or an offset shows up here.
 */
import { expect, test } from 'vitest';
import type { AppTheme, ThemePalette } from '../document/app-theme.ts';
import { deriveChartPalette, derivePaletteTokens, normalizeHue, resolveThemeMotion } from './themes.ts';

test('a palette becomes tokens', () => {
  // The accent hue is 220 + 24 = 244. This recipe has no `primaryFg`, which gives the white text
  // on primary.
  expect(derivePaletteTokens({ hue: 220, mood: 'professional' })).toEqual({
    background: '220 20% 99%',
    foreground: '220 25% 12%',
    muted: '220 16% 95%',
    'muted-foreground': '220 10% 44%',
    secondary: '220 16% 93%',
    'secondary-foreground': '220 20% 24%',
    border: '220 14% 88%',
    input: '220 14% 88%',
    primary: '220 62% 42%',
    'primary-foreground': '0 0% 100%',
    ring: '220 62% 42%',
    accent: '244 30% 94%',
    'accent-foreground': '244 35% 20%',
    destructive: '0 72% 51%',
    'destructive-foreground': '0 0% 100%',
    radius: '0.5rem',
  });
  // The accent wraps: 359 + 24 = 383 becomes 23.
  expect(derivePaletteTokens({ hue: 359, mood: 'soft', appearance: 'dark' })).toMatchObject({
    accent: '23 30% 24%',
    'primary-foreground': '359 50% 14%',
    destructive: '0 62% 48%',
  });
});

test('hues wrap around at 360 degrees', () => {
  // Rounding comes before wrapping, so 359.5 becomes 360 and then 0 instead of staying at 360.
  expect([359.5, -30, 725, -0.2, -360].map(normalizeHue)).toEqual([0, 330, 5, 0, 0]);
  // parseInt stops at the first space, which leaves only the hue.
  const hues = (hue: number) => Object.values(deriveChartPalette(hue)).map(color => Number.parseInt(color, 10));
  expect(hues(359)).toEqual([359, 149, 59, 209, 104, 284, 29, 329]);
  expect(hues(-30).slice(0, 3)).toEqual([330, 120, 30]);
  expect(deriveChartPalette(220, 'dark')).toHaveProperty('--chart-2', '10 60% 60%');
});

test('the mood of a palette decides the motion before the preset does', () => {
  const palette: ThemePalette = { hue: 0, mood: 'soft' };
  const themes: (AppTheme | undefined)[] = [
    { preset: 'terminal', palette },
    { preset: 'terminal' },
    { preset: 'midnight' },
    { preset: 'custom', palette: { ...palette, mood: 'vibrant' } },
    undefined,
  ];
  // "midnight" has no motion of its own and falls back to calm, as does a missing theme.
  expect(themes.map(resolveThemeMotion)).toEqual(['gentle', 'snappy', 'calm', 'spring', 'calm']);
});
