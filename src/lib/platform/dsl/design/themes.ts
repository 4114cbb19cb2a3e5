// The vocabulary of app themes, and what is derived from a palette: tokens, chart colours, motion.
import type { Accent, AppTheme, ThemePalette } from '../document/app-theme.ts';
import type { DensityId, PaletteMoodId, ThemePresetId } from '../document/design-ids.ts';

export type ThemeTokenKind = 'color' | 'length' | 'shadow' | 'font';

/**
 * The tokens that the stylesheet reads, each as the CSS variable `--<token>`. A colour is three HSL channels without
 * a function around them, such as "220 62% 42%".
 */
export const THEME_TOKENS = {
  primary: { kind: 'color', hint: 'Main accent: buttons, links, focus. The strongest lever of a brand.' },
  'primary-foreground': { kind: 'color', hint: 'Text and icons on primary; needs strong contrast with it.' },
  accent: { kind: 'color', hint: 'Secondary accent and the wash under a pointer.' },
  'accent-foreground': { kind: 'color', hint: 'Text on accent.' },
  ring: { kind: 'color', hint: 'Focus ring; normally the same as primary.' },
  background: { kind: 'color', hint: 'Background of the page.' },
  foreground: { kind: 'color', hint: 'Body text.' },
  secondary: { kind: 'color', hint: 'Quiet filled surfaces: secondary buttons, chips.' },
  'secondary-foreground': { kind: 'color', hint: 'Text on secondary.' },
  muted: { kind: 'color', hint: 'Muted surfaces: stripes of tables, wells.' },
  'muted-foreground': { kind: 'color', hint: 'Muted text and help text.' },
  destructive: { kind: 'color', hint: 'Danger: delete buttons, error alerts.' },
  'destructive-foreground': { kind: 'color', hint: 'Text on destructive.' },
  border: { kind: 'color', hint: 'Hairline borders.' },
  input: { kind: 'color', hint: 'Borders of inputs.' },
  radius: { kind: 'length', hint: 'Corner radius: 0 is sharp, 0.5rem modern, 1rem friendly.' },
  'border-width': { kind: 'length', hint: 'Width of borders: 1px is normal, 2px bold.' },
  'app-shadow': { kind: 'shadow', hint: 'Elevation of surfaces: none, a soft shadow or a hard offset.' },
  spacing: {
    kind: 'length',
    hint: 'Unit of all inner spacing, 0.25rem by default. Overrides what the density does to spacing, not to text.',
  },
  'font-sans': { kind: 'font', hint: 'Font stack of body text, ending in a generic family.' },
  'display-font': { kind: 'font', hint: 'Font stack of headings; unset, they use font-sans.' },
} as const satisfies Readonly<Record<string, { readonly kind: ThemeTokenKind; readonly hint: string }>>;

export type ThemeToken = keyof typeof THEME_TOKENS;
export const THEME_TOKEN_KEYS = Object.keys(THEME_TOKENS) as readonly ThemeToken[];

/** The choices of mood, with a line for the Builder on the apps each one suits. */
export const PALETTE_MOODS: Readonly<Record<PaletteMoodId, { readonly label: string; readonly hint: string }>> = {
  professional: {
    label: 'Professional',
    hint: 'Calm, low-saturation accent on near-neutral greys. Internal tools, business and data-heavy apps.',
  },
  vibrant: {
    label: 'Vibrant',
    hint: 'Saturated, energetic accent on a faintly tinted background. Consumer, social and marketing apps.',
  },
  soft: {
    label: 'Soft',
    hint: "Pastel accent with dark text, creamy background, large corners. Lifestyle, wellness and children's apps.",
  },
  bold: {
    label: 'Bold',
    hint: 'Deep saturated accent, strong contrast, tight corners. Statement brands and professional tools.',
  },
};

type Appearance = 'light' | 'dark';
/** Saturation and lightness in per cent; the hue comes from the palette. */
type Shade = readonly [saturation: number, lightness: number];

interface Shades {
  readonly bg: Shade;
  readonly fg: Shade;
  readonly muted: Shade;
  readonly mutedFg: Shade;
  readonly secondary: Shade;
  readonly secondaryFg: Shade;
  readonly border: Shade;
  readonly primary: Shade;
  /** Absent: white text on the primary colour. */
  readonly primaryFg?: Shade;
  readonly accent: Shade;
  readonly accentFg: Shade;
}

export interface PaletteRecipe extends Readonly<Record<Appearance, Shades>> {
  readonly radius: string;
}

// biome-ignore format: reads as a table
export const PALETTE_RECIPES: Readonly<Record<PaletteMoodId, PaletteRecipe>> = {
  professional: {
    radius: '0.5rem',
    light: { bg: [20, 99], fg: [25, 12], muted: [16, 95], mutedFg: [10, 44], secondary: [16, 93], secondaryFg: [20, 24], border: [14, 88], primary: [62, 42], accent: [30, 94], accentFg: [35, 20] },
    dark: { bg: [18, 10], fg: [12, 95], muted: [15, 16], mutedFg: [8, 62], secondary: [15, 18], secondaryFg: [10, 88], border: [12, 22], primary: [58, 62], primaryFg: [45, 10], accent: [22, 20], accentFg: [15, 88] },
  },
  vibrant: {
    radius: '0.75rem',
    light: { bg: [40, 98], fg: [35, 11], muted: [30, 94], mutedFg: [15, 42], secondary: [30, 92], secondaryFg: [30, 22], border: [25, 86], primary: [88, 52], accent: [60, 93], accentFg: [45, 20] },
    dark: { bg: [30, 10], fg: [15, 96], muted: [25, 16], mutedFg: [12, 64], secondary: [25, 19], secondaryFg: [12, 90], border: [20, 23], primary: [85, 60], primaryFg: [60, 10], accent: [35, 22], accentFg: [25, 90] },
  },
  soft: {
    radius: '1rem',
    light: { bg: [45, 97], fg: [30, 16], muted: [35, 93], mutedFg: [15, 45], secondary: [35, 91], secondaryFg: [25, 24], border: [30, 86], primary: [70, 78], primaryFg: [60, 16], accent: [55, 92], accentFg: [40, 22] },
    dark: { bg: [25, 12], fg: [15, 95], muted: [20, 18], mutedFg: [10, 65], secondary: [20, 20], secondaryFg: [12, 90], border: [18, 25], primary: [55, 74], primaryFg: [50, 14], accent: [30, 24], accentFg: [20, 90] },
  },
  bold: {
    radius: '0.25rem',
    light: { bg: [12, 97], fg: [30, 8], muted: [12, 92], mutedFg: [8, 40], secondary: [12, 90], secondaryFg: [20, 18], border: [12, 80], primary: [85, 36], accent: [35, 90], accentFg: [40, 16] },
    dark: { bg: [15, 7], fg: [10, 96], muted: [12, 14], mutedFg: [8, 60], secondary: [12, 16], secondaryFg: [8, 88], border: [10, 20], primary: [80, 52], accent: [25, 18], accentFg: [18, 88] },
  },
};

/** The accent's offset from the palette's hue, in degrees. */
const ACCENT_HUE_OFFSET = 24;

/** Wraps a hue to an integer from 0 to 359. */
export function normalizeHue(hue: number): number {
  return ((Math.round(hue) % 360) + 360) % 360;
}

/** Three HSL channels as the CSS variables hold them. */
function hslChannels(hue: number, saturation: number, lightness: number): string {
  return `${normalizeHue(hue)} ${saturation}% ${lightness}%`;
}

/** The tokens of a palette; they are stored beside it in the document. */
export function derivePaletteTokens({ hue, mood, appearance }: ThemePalette) {
  const dark = appearance === 'dark';
  const recipe = PALETTE_RECIPES[mood];
  const shades = dark ? recipe.dark : recipe.light;
  const tint = ([saturation, lightness]: Shade) => hslChannels(hue, saturation, lightness);
  const accent = ([saturation, lightness]: Shade) => hslChannels(hue + ACCENT_HUE_OFFSET, saturation, lightness);
  return {
    background: tint(shades.bg),
    foreground: tint(shades.fg),
    muted: tint(shades.muted),
    'muted-foreground': tint(shades.mutedFg),
    secondary: tint(shades.secondary),
    'secondary-foreground': tint(shades.secondaryFg),
    border: tint(shades.border),
    input: tint(shades.border),
    primary: tint(shades.primary),
    'primary-foreground': shades.primaryFg ? tint(shades.primaryFg) : '0 0% 100%',
    ring: tint(shades.primary),
    accent: accent(shades.accent),
    'accent-foreground': accent(shades.accentFg),
    destructive: dark ? '0 62% 48%' : '0 72% 51%',
    'destructive-foreground': dark ? '0 0% 98%' : '0 0% 100%',
    radius: recipe.radius,
  } satisfies Partial<Record<ThemeToken, string>>;
}

/** Hue offsets of the chart series, ordered so that neighbours differ most. */
export const CHART_HUE_OFFSETS = [0, 150, 60, 210, 105, 285, 30, 330] as const;

/** The CSS variables `--chart-1` to `--chart-8`. */
export function deriveChartPalette(hue: number, appearance: Appearance = 'light'): Record<string, string> {
  const [saturation, lightness] = appearance === 'dark' ? [60, 60] : [65, 50];
  return Object.fromEntries(
    CHART_HUE_OFFSETS.map((offset, index) => [
      `--chart-${index + 1}`,
      hslChannels(hue + offset, saturation, lightness),
    ]),
  );
}

export type ThemeMotion = 'calm' | 'gentle' | 'spring' | 'snappy';

const MOOD_MOTION: Readonly<Record<PaletteMoodId, ThemeMotion>> = {
  professional: 'calm',
  soft: 'gentle',
  vibrant: 'spring',
  bold: 'snappy',
};

const PRESET_MOTION: Readonly<Partial<Record<ThemePresetId | 'custom', ThemeMotion>>> = {
  'neo-brutalism': 'snappy',
  terminal: 'snappy',
  soft: 'gentle',
  editorial: 'gentle',
  sunset: 'spring',
};

/** A palette decides the motion, whatever the preset. */
export function resolveThemeMotion(theme: AppTheme | undefined): ThemeMotion {
  if (theme?.palette) return MOOD_MOTION[theme.palette.mood];
  return (theme && PRESET_MOTION[theme.preset]) ?? 'calm';
}

/** An accent hue as the colours for the light and the dark mode of the system. */
export function accentHsl(hue: number): { light: string; dark: string } {
  return { light: hslChannels(hue, 80, 50), dark: hslChannels(hue, 85, 60) };
}

/** The CSS variables that tint the native look; none where it follows the accent of the system. */
export function accentCssVars(accent: Accent | undefined): Record<string, string> | undefined {
  if (typeof accent !== 'number') return undefined;
  const { light, dark } = accentHsl(accent);
  return { '--kivo-app-accent': light, '--kivo-app-accent-dark': dark };
}

/** The density attribute for the stylesheet; "regular" is the default and needs none. */
export function themeDensity(theme: AppTheme | undefined): Exclude<DensityId, 'regular'> | undefined {
  return theme?.density === 'regular' ? undefined : theme?.density;
}
