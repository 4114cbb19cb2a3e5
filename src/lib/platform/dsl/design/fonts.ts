import { APP_FONT_IDS, type AppFontId } from '../document/design-ids.ts';

/** A web font that apps can pin. */
export interface AppFont {
  readonly id: AppFontId;
  readonly label: string;
  /** A line for the Builder: the font's character, and the apps and presets it suits. */
  readonly vibe: string;
  /** The font first, its fallbacks after it. */
  readonly family: string;
  readonly cssUrls: readonly string[];
  readonly preconnect: readonly string[];
}

const STYLESHEETS = 'https://fonts.googleapis.com';
const FONT_FILES = 'https://fonts.gstatic.com';

/** The origins of the web-font service: its stylesheets, then its font files. */
export const GOOGLE_FONTS: readonly string[] = [STYLESHEETS, FONT_FILES];

const stylesheet = (family: string) => `${STYLESHEETS}/css2?family=${family}&display=swap`;

/** The Chinese companion of the serif fonts, so that Chinese text in them doesn't fall back to a sans. */
export const NOTO_SERIF_SC_CSS = stylesheet('Noto+Serif+SC:wght@400;500;600;700');

const sans = (name: string) => `"${name}", ui-sans-serif, system-ui, sans-serif`;
const serif = (name: string) => `"${name}", "Noto Serif SC", Georgia, "Times New Roman", serif`;

const FONTS: Readonly<Record<AppFontId, Omit<AppFont, 'id' | 'preconnect'>>> = {
  inter: {
    label: 'Inter',
    vibe: 'Clean, neutral interface sans for dashboards and productivity tools. Suits the presets default and ocean.',
    family: sans('Inter'),
    cssUrls: [stylesheet('Inter:wght@400;500;600;700')],
  },
  jakarta: {
    label: 'Plus Jakarta Sans',
    vibe: 'Friendly geometric sans for consumer, lifestyle and wellness apps. Suits soft, sunset and forest.',
    family: sans('Plus Jakarta Sans'),
    cssUrls: [stylesheet('Plus+Jakarta+Sans:wght@400;500;600;700')],
  },
  fraunces: {
    label: 'Fraunces',
    vibe: 'Display serif full of character for editorial, brand and story pages. Suits editorial and sunset.',
    family: serif('Fraunces'),
    cssUrls: [stylesheet('Fraunces:opsz,wght@9..144,400;9..144,500;9..144,600'), NOTO_SERIF_SC_CSS],
  },
  'space-grotesk': {
    label: 'Space Grotesk',
    vibe: 'Modern technical sans with personality for developer tools and bold products. Pairs with midnight.',
    family: sans('Space Grotesk'),
    cssUrls: [stylesheet('Space+Grotesk:wght@400;500;600;700')],
  },
  manrope: {
    label: 'Manrope',
    vibe: 'Warm humanist sans, softer than inter, for consumer software and friendly finance.',
    family: sans('Manrope'),
    cssUrls: [stylesheet('Manrope:wght@400;500;600;700')],
  },
  nunito: {
    label: 'Nunito',
    vibe: 'Rounded, friendly sans for children, games, food and community apps. Pairs with soft and sunset.',
    family: sans('Nunito'),
    cssUrls: [stylesheet('Nunito:wght@400;600;700')],
  },
  lora: {
    label: 'Lora',
    vibe: 'Readable, warm serif for body text and long reading. The body partner of fraunces or playfair headings.',
    family: serif('Lora'),
    cssUrls: [stylesheet('Lora:ital,wght@0,400;0,500;0,600;1,400'), NOTO_SERIF_SC_CSS],
  },
  playfair: {
    label: 'Playfair Display',
    vibe: 'Elegant high-contrast display serif, for headings only. Luxury, editorial, events.',
    family: serif('Playfair Display'),
    cssUrls: [stylesheet('Playfair+Display:wght@400;500;600;700'), NOTO_SERIF_SC_CSS],
  },
};

export const APP_FONTS: readonly AppFont[] = APP_FONT_IDS.map(id => ({ id, ...FONTS[id], preconnect: GOOGLE_FONTS }));

export function getAppFont(id: string | undefined): AppFont | undefined {
  return APP_FONTS.find(font => font.id === id);
}

/** The value of `--font-sans` for a body font. */
export function bodyFontStack(id: string | undefined): string | undefined {
  const font = getAppFont(id);
  return font && `${font.family}, var(--font-sans-system)`;
}

/** The value of `--display-font`: a heading font that has not loaded falls back to the body font. */
export function displayFontStack(id: string | undefined): string | undefined {
  const font = getAppFont(id);
  return font && `${font.family}, var(--font-sans)`;
}
