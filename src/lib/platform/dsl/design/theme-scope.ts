import type { AppMeta } from '../document/app-meta.ts';
import { resolveThemeFonts } from './design-languages.ts';
import { type AppFont, bodyFontStack, displayFontStack, getAppFont } from './fonts.ts';
import { accentCssVars, deriveChartPalette, resolveThemeMotion, themeDensity } from './themes.ts';

/** The look of an app, as its root element carries it. */
export interface ThemeScope {
  /** An attribute without a value is left off the element. */
  readonly attributes: Readonly<Record<ThemeAttribute, string | undefined>>;
  /** CSS variables in order; undefined when there are none. */
  readonly style: Readonly<Record<string, string>> | undefined;
  /** The fonts whose stylesheets have to be attached. */
  readonly bodyFont: AppFont | undefined;
  readonly displayFont: AppFont | undefined;
  /** Whether the app is a desktop app. */
  readonly rarezaz: boolean;
}

export type ThemeAttribute =
  | 'data-theme'
  | 'data-design'
  | 'data-appearance'
  | 'data-density'
  | 'data-motion'
  | 'data-titlebar'
  | 'data-target'
  | 'data-vibrancy';

/** "static" is for previews, which have neither motion nor charts in the colours of the palette. */
export type ThemeScopeVariant = 'live' | 'static';

export function resolveThemeScope(
  { theme, target, rarezaz: desktop }: Pick<AppMeta, 'theme' | 'target' | 'rarezaz'>,
  variant: ThemeScopeVariant,
): ThemeScope {
  const live = variant === 'live';
  const rarezaz = target === 'rarezaz';
  const window = rarezaz ? desktop?.window : undefined;
  const design = theme?.design === 'classic' ? undefined : theme?.design;
  const { fontId, displayFontId } = resolveThemeFonts(theme);

  // Later variables win: a font over a token of the same name, a token over a derived chart colour.
  const style = {
    ...(live && theme?.palette && deriveChartPalette(theme.palette.hue, theme.palette.appearance)),
    ...(theme?.preset === 'custom' && tokenVariables(theme.tokens)),
    ...(fontId && { '--font-sans': bodyFontStack(fontId) }),
    ...(displayFontId && { '--display-font': displayFontStack(displayFontId) }),
    ...(rarezaz && accentCssVars(theme?.accent)),
  } as Record<string, string>;

  return {
    attributes: {
      'data-theme': theme?.preset ?? 'default',
      'data-design': design,
      'data-appearance': design && theme?.palette?.appearance === 'dark' ? 'dark' : undefined,
      'data-density': themeDensity(theme),
      'data-motion': live ? resolveThemeMotion(theme) : undefined,
      'data-titlebar': window?.titleBar,
      'data-target': rarezaz ? 'rarezaz' : undefined,
      'data-vibrancy': live ? (window?.vibrancy ?? undefined) : undefined,
    },
    style: Object.keys(style).length > 0 ? style : undefined,
    bodyFont: getAppFont(fontId),
    displayFont: displayFontId === fontId ? undefined : getAppFont(displayFontId),
    rarezaz,
  };
}

function tokenVariables(tokens: Readonly<Record<string, string>> = {}): Record<string, string> {
  return Object.fromEntries(Object.entries(tokens).map(([token, value]) => [`--${token}`, value]));
}
