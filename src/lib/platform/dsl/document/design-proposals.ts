// The design directions that the Builder offered for an app. A running app never renders them.
import { z } from 'zod';
import { FreeMap } from '../primitives/schema-parts.ts';
import { AccentSchema, ThemePaletteSchema } from './app-theme.ts';
import { ANY_ARCHETYPE_IDS, APP_FONT_IDS, DENSITY_IDS, DESIGN_IDS } from './design-ids.ts';

export const DESIGN_PROPOSAL_IDS = ['A', 'B', 'C'] as const;
export type DesignProposalId = (typeof DESIGN_PROPOSAL_IDS)[number];

/** The maximum number of root nodes of an option's main surface. */
export const DESIGN_MAIN_MAX_ROOTS = 12;
/** The navigation frames that a preview can render. */
export const DESIGN_NAV_IDS = ['side', 'top'] as const;
export type DesignNavId = (typeof DESIGN_NAV_IDS)[number];
/** The length to which the Builder cuts the user's feedback; stored documents may hold more. */
export const DESIGN_FEEDBACK_MAX = 200;

const text = (min: number, max: number) => z.string().min(min).max(max);

/** One direction. */
export const DesignProposalSchema = z.object({
  id: z.enum(DESIGN_PROPOSAL_IDS),
  name: text(1, 40),
  design: z.enum(DESIGN_IDS).optional(),
  palette: ThemePaletteSchema.optional(),
  /** Desktop options only: the hue that tints the native look. */
  accent: AccentSchema.optional(),
  fontId: z.enum(APP_FONT_IDS).optional(),
  displayFontId: z.enum(APP_FONT_IDS).optional(),
  signature: text(1, 160),
  rationale: text(0, 200).optional(),
  density: z.enum(DENSITY_IDS).optional(),
  arrangement: text(1, 32).optional(),
  nav: text(1, 16).optional(),
  /** Unvalidated component nodes: one unknown node must not invalidate the whole set. */
  main: z.array(FreeMap).min(1).max(DESIGN_MAIN_MAX_ROOTS).optional(),
});
export type DesignProposal = z.infer<typeof DesignProposalSchema>;

/** The sample content that every option's preview shows. */
export const DesignPreviewContentSchema = z.object({
  title: text(1, 80),
  subtitle: text(0, 160).optional(),
  stats: z
    .array(z.object({ label: text(1, 32), value: text(1, 24) }))
    .max(3)
    .optional(),
  listTitle: text(0, 40).optional(),
  items: z
    .array(z.object({ title: text(1, 80), detail: text(0, 120).optional(), tag: text(0, 24).optional() }))
    .min(2)
    .max(6),
  formTitle: text(0, 40).optional(),
  inputPlaceholder: text(0, 60).optional(),
  primaryAction: text(1, 24),
  secondaryAction: text(0, 24).optional(),
  navItems: z.array(text(1, 20)).min(2).max(7).optional(),
  /** Rows of planned collections, for the previews only. */
  samples: z.record(text(1, 40), z.array(FreeMap).max(8)).optional(),
});
export type DesignPreviewContent = z.infer<typeof DesignPreviewContentSchema>;

export const DesignProposalsSchema = z.object({
  archetype: z.enum(ANY_ARCHETYPE_IDS).optional(),
  preview: DesignPreviewContentSchema,
  options: z.array(DesignProposalSchema).min(2).max(3),
  recommended: z.enum(DESIGN_PROPOSAL_IDS),
  chosen: z.enum(DESIGN_PROPOSAL_IDS).optional(),
  userFeedback: text(0, 300).optional(),
  /** The ids that the chosen option's root nodes received on the app's first page. */
  seeded: z.array(z.string()).max(DESIGN_MAIN_MAX_ROOTS).optional(),
});
export type DesignProposals = z.infer<typeof DesignProposalsSchema>;

/** The navigation frame around an option's preview, or undefined for none. */
export function designOptionNav(option: { readonly nav?: string | undefined }): DesignNavId | undefined {
  return DESIGN_NAV_IDS.find(id => id === option.nav);
}
