import { z } from 'zod';
import { objectWithTolerant, tolerant } from '../primitives/schema-parts.ts';
import { APP_FONT_IDS, DENSITY_IDS, DESIGN_IDS, PALETTE_MOOD_IDS, THEME_VALUES } from './design-ids.ts';

const Hue = z.int().min(0).max(359);

/** The parameters from which the palette's tokens were derived. */
export const ThemePaletteSchema = z.object({
  hue: Hue,
  mood: z.enum(PALETTE_MOOD_IDS),
  appearance: z.enum(['light', 'dark']).optional(),
});
export type ThemePalette = z.infer<typeof ThemePaletteSchema>;

/** The hue that tints the native look of a desktop app, or "system" for the accent colour of the operating system. */
export const AccentSchema = z.union([z.literal('system'), Hue]);
export type Accent = z.infer<typeof AccentSchema>;

/** The look of an app's content. */
export const AppThemeSchema = objectWithTolerant({
  preset: z.enum(THEME_VALUES).describe('"custom" is the default look with your own `tokens`.'),
  tokens: z
    .record(z.string(), z.string())
    .optional()
    .describe('Only for the preset "custom". A colour is hue, saturation and lightness: {"primary": "220 62% 42%"}.'),
  palette: ThemePaletteSchema.optional().describe(
    'Colours charts and sets how lively movements are. It does not colour the app: `tokens` do.',
  ),
  fontId: z.enum(APP_FONT_IDS).optional(),
  displayFontId: z.enum(APP_FONT_IDS).optional(),
  design: tolerant(z.enum(DESIGN_IDS)),
  density: tolerant(z.enum(DENSITY_IDS)),
  accent: tolerant(AccentSchema),
  /** The Builder doesn't overwrite what the user chose. */
  source: z.enum(['llm', 'user']).optional(),
});
export type AppTheme = z.infer<typeof AppThemeSchema>;
