/*
 * Checks what resolveThemeScope puts on the root element of an app: its attributes, its CSS
 * variables and the fonts to attach. A helper reduces each result to the parts that carry a value,
 * so that the expectations list only what the element shows. The cases cover the defaults, values
 * that add nothing, the order in which variables override each other, and what is kept for desktop
 * apps.
 */
import { expect, test } from 'vitest';
import type { AppMeta } from '../document/app-meta.ts';
import { resolveThemeScope } from './theme-scope.ts';

/**
 * Taken from the function's own parameter, so the tests follow when it reads other parts of the
 * metadata.
 */
type Meta = Parameters<typeof resolveThemeScope>[0];

/** The attributes with a value, the style and the fonts. */
function scope(meta: Meta, variant: 'live' | 'static' = 'live') {
  const { attributes, style, bodyFont, displayFont } = resolveThemeScope(meta, variant);
  // The resolver returns a key for every attribute and uses undefined for those to be left off.
  const set = Object.fromEntries(Object.entries(attributes).filter(([, value]) => value !== undefined));
  return { attributes: set, style, fonts: [bodyFont?.id, displayFont?.id] };
}

const theme = (rest: Partial<AppMeta['theme']>): Meta => ({ theme: { preset: 'default', ...rest } });

test('an app without a theme has the default look and no inline style', () => {
  expect(scope({})).toEqual({
    attributes: { 'data-theme': 'default', 'data-motion': 'calm' },
    style: undefined,
    fonts: [undefined, undefined],
  });
});

test('design, density and appearance show only where they change something', () => {
  const dark = { hue: 1, mood: 'bold', appearance: 'dark' } as const;
  const attributes = (meta: Meta) => scope(meta, 'static').attributes;
  // "classic" counts as no design, and the dark appearance needs a design, so both vanish along
  // with the regular density.
  expect(attributes(theme({ design: 'classic', density: 'regular', palette: dark }))).toEqual({
    'data-theme': 'default',
  });
  expect(attributes(theme({ design: 'console' }))).toEqual({ 'data-theme': 'default', 'data-design': 'console' });
  expect(attributes(theme({ design: 'console', density: 'compact', palette: dark }))).toEqual({
    'data-theme': 'default',
    'data-design': 'console',
    'data-density': 'compact',
    'data-appearance': 'dark',
  });
});

test('later style variables win', () => {
  // The tokens collide on purpose with a chart colour, the font and the accent; `own` collides
  // with nothing.
  const meta: Meta = {
    target: 'rarezaz',
    theme: {
      preset: 'custom',
      palette: { hue: 220, mood: 'soft' },
      tokens: { 'chart-2': 'token', 'font-sans': 'token', 'kivo-app-accent': 'token', own: 'token' },
      fontId: 'inter',
      displayFontId: 'inter',
      accent: 210,
    },
  };
  const { style, fonts } = scope(meta);
  // The token replaces the derived `--chart-2`, which would be 220 + 150 = 370, so "10 65% 50%".
  // The font and the accent in turn replace the tokens of their names.
  expect(style).toMatchObject({
    '--chart-1': '220 65% 50%',
    '--chart-2': 'token',
    '--own': 'token',
    '--font-sans': '"Inter", ui-sans-serif, system-ui, sans-serif, var(--font-sans-system)',
    '--display-font': '"Inter", ui-sans-serif, system-ui, sans-serif, var(--font-sans)',
    '--kivo-app-accent': '210 80% 50%',
    '--kivo-app-accent-dark': '210 85% 60%',
  });
  // The same font serves both roles, so it is attached once, though `--display-font` is still set.
  expect(fonts).toEqual(['inter', undefined]);
  expect(scope(meta, 'static').style).not.toHaveProperty('--chart-1');
  // A curated preset keeps its own tokens.
  expect(scope(theme({ preset: 'midnight', tokens: { primary: '0 0% 0%' } })).style).toBeUndefined();
});

test('only desktop apps have a window and an accent', () => {
  const meta: Meta = {
    theme: { preset: 'rarezaz-native', accent: 210 },
    rarezaz: { window: { titleBar: 'inset', vibrancy: 'sidebar' } },
  };
  const web = { 'data-theme': 'rarezaz-native' };
  const desktop = { ...web, 'data-target': 'rarezaz', 'data-titlebar': 'inset' };
  expect(scope(meta)).toMatchObject({ attributes: { ...web, 'data-motion': 'calm' }, style: undefined });
  expect(scope({ ...meta, target: 'rarezaz' }).attributes).toEqual({
    ...desktop,
    'data-motion': 'calm',
    'data-vibrancy': 'sidebar',
  });
  // The static variant drops motion and vibrancy but keeps the title bar.
  expect(scope({ ...meta, target: 'rarezaz' }, 'static').attributes).toEqual(desktop);
});
