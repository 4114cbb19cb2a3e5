import type { AppTheme } from '../document/app-theme.ts';
import { type AppFontId, DESIGN_IDS } from '../document/design-ids.ts';
import type { DesignProposalId } from '../document/design-proposals.ts';
import { DESIGNS, type DesignLanguage } from './design-catalog.ts';

export const DESIGN_CATALOG: readonly DesignLanguage[] = DESIGN_IDS.map(id => ({ id, ...DESIGNS[id] }));

export function getDesign(id: string | undefined): DesignLanguage | undefined {
  return DESIGN_CATALOG.find(design => design.id === id);
}

export interface ThemeFonts {
  readonly fontId: AppFontId | undefined;
  readonly displayFontId: AppFontId | undefined;
}

/** The fonts of a theme: its own, else those of its design language. Curated presets keep their own typography. */
export function resolveThemeFonts(theme: AppTheme | undefined): ThemeFonts {
  const curated = theme && theme.preset !== 'custom' && theme.preset !== 'default';
  const designFonts = curated ? undefined : getDesign(theme?.design)?.fonts;
  return {
    fontId: theme?.fontId ?? designFonts?.fontId,
    displayFontId: theme?.displayFontId ?? designFonts?.displayFontId,
  };
}

/** The letter may directly precede a Chinese name, but a Latin word that merely starts with it is not a label. */
const OPTION_LABEL = /^(?:方案|选项|option|案|プラン)\s*([ABC])(?![A-Za-z0-9])\s*[:：·.、\-—]?\s*/i;
const QUOTED = /^[「『“"].*[」』”"]$/s;

/** The name of a design option without a label such as "Option A: " before it and without quotes around it. */
export function stripOptionLabelPrefix(name: string, id: DesignProposalId): string {
  const whole = name.trim();
  const label = OPTION_LABEL.exec(whole);
  const bare = label?.[1]?.toUpperCase() === id ? whole.slice(label[0].length) : whole;
  return (QUOTED.test(bare) ? bare.slice(1, -1) : bare).trim() || whole;
}
