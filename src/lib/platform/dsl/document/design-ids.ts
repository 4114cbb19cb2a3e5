// The design catalog ids that documents may name. Separate from the catalogs, so that parsing a document doesn't load
// them; each catalog's type demands an entry for every id.

export const THEME_PRESET_IDS = [
  'default',
  'midnight',
  'neo-brutalism',
  'soft',
  'terminal',
  'editorial',
  'ocean',
  'sunset',
  'forest',
  'rarezaz-native',
] as const;
export type ThemePresetId = (typeof THEME_PRESET_IDS)[number];

export const THEME_VALUES = [...THEME_PRESET_IDS, 'custom'] as const;

export const PALETTE_MOOD_IDS = ['professional', 'vibrant', 'soft', 'bold'] as const;
export type PaletteMoodId = (typeof PALETTE_MOOD_IDS)[number];

export const APP_FONT_IDS = [
  'inter',
  'jakarta',
  'fraunces',
  'space-grotesk',
  'manrope',
  'nunito',
  'lora',
  'playfair',
] as const;
export type AppFontId = (typeof APP_FONT_IDS)[number];

export const DESIGN_IDS = [
  'classic',
  'magazine',
  'cozy',
  'swiss',
  'poster',
  'console',
  'bento',
  'notebook',
  'terminal',
  'marketplace',
  'fresh',
  'exhibit',
  'luxe',
  'playful',
  'calm',
  'zen',
  'pixel',
  'sporty',
  'broadsheet',
  'bauhaus',
] as const;
export type DesignId = (typeof DESIGN_IDS)[number];

export const DENSITY_IDS = ['compact', 'regular', 'comfortable'] as const;
export type DensityId = (typeof DENSITY_IDS)[number];

export const ARCHETYPE_IDS = [
  'workspace',
  'dashboard',
  'discovery',
  'gallery',
  'assistant',
  'wizard',
  'account',
  'editorial',
  'tool',
  'landing',
  'game',
  'schedule',
  'community',
  'learning',
  'store',
  'inbox',
  'collect',
  'places',
  'profile',
  'media',
  'tracker',
] as const;
export type ArchetypeId = (typeof ARCHETYPE_IDS)[number];

export const RAREZAZ_ARCHETYPE_IDS = [
  'library',
  'document',
  'monitor',
  'conversation',
  'utility',
  'transform',
] as const;
export type RarezazArchetypeId = (typeof RAREZAZ_ARCHETYPE_IDS)[number];

export const ANY_ARCHETYPE_IDS = [...ARCHETYPE_IDS, ...RAREZAZ_ARCHETYPE_IDS] as const;

export const SHELL_SCHEME_IDS = ['magenta', 'ink', 'indigo', 'cobalt', 'jade', 'rust'] as const;
export type ShellSchemeId = (typeof SHELL_SCHEME_IDS)[number];
