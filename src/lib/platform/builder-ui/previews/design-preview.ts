// Turns one option of the Builder's design proposals into a small app document that the real renderers can show.
import { ComponentSchema } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { archetypePageWidth, getArchetype, getArrangement } from '#platform/dsl/design/archetypes.ts';
import { getDesign } from '#platform/dsl/design/design-languages.ts';
import {
  getRarezazArchetype,
  getRarezazArrangement,
  type RarezazArchetype,
  rarezazWindowDefaults,
} from '#platform/dsl/design/rarezaz-archetypes.ts';
import { derivePaletteTokens } from '#platform/dsl/design/themes.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { ThemePalette } from '#platform/dsl/document/app-theme.ts';
import { type DesignNavId, type DesignProposal, designOptionNav } from '#platform/dsl/document/design-proposals.ts';
import { buildArchetypeArrangementBody } from './arrangements/arrangement-body.ts';
import { assignNodeIds } from './blocks/node-ids.ts';
import { flatten, type Nodes, type Props, previewNode } from './blocks/nodes.ts';
import { type Content, firstItem, itemLine, joinParts, sampleState, table } from './blocks/sample-data.ts';
import { buildDesignLanguageBody } from './design-language-bodies.ts';
import { buildRarezazArchetypeSkeleton } from './rarezaz-skeletons.ts';

/** The logical size at which every preview is laid out before it is scaled. */
export const PREVIEW_CANVAS_SIZE = { width: 960, height: 700 } as const;

const DEFAULT_PALETTE: ThemePalette = { hue: 220, mood: 'professional' };
/**
 * Fixed arithmetic keeps previews repeatable, with values from 0 to 4. Row 1, column 0 gives 7 % 5
 * = 2, so its value is 3 % 5 = 3; row 1, column 3 gives 10 % 5 = 0, so it is 0. Every web
 * preview's state refers to this same array, so it must not be changed in place.
 */
const HEAT = table(5, 7, (row, column) => ((7 * row + column) % 5 === 0 ? 0 : (3 * row + 5 * column) % 5));

/** Pure, and never throws for a validated proposal. */
export function buildDesignPreviewSpec(
  content: Content,
  option: DesignProposal,
  archetypeId: string | undefined,
): AppSpec {
  // Desktop archetypes are tried first; any other id, or none, takes the web path, which can do
  // without an archetype.
  const desktopArchetype = getRarezazArchetype(archetypeId);
  return desktopArchetype
    ? buildRarezazPreviewSpec(content, option, desktopArchetype)
    : buildWebPreviewSpec(content, option, archetypeId);
}

function buildWebPreviewSpec(content: Content, option: DesignProposal, archetypeId: string | undefined): AppSpec {
  const { design = 'classic', palette = DEFAULT_PALETTE, fontId, displayFontId } = option;
  const archetype = getArchetype(archetypeId);
  const arrangement = getArrangement(archetypeId, option.arrangement) ?? archetype?.arrangements[0];
  const density = option.density ?? archetype?.density ?? 'regular';

  // Must exist before the body is built, because templates add keys to it through `provide` while
  // they run.
  const state: Record<string, unknown> = { ...sampleState(content), heat: HEAT };
  // Stores a value and returns the expression that reads it, so the key "week" gives "{{
  // state.week }}". Reusing a key replaces the earlier value.
  const provide = (key: string, value: unknown): string => {
    state[key] = value;
    return `{{ state.${key} }}`;
  };
  // Valid components of the option win over the archetype's template, and the design-language body
  // is used when there is neither.
  const body =
    validatePreviewMainComponents(option.main) ??
    (archetype && arrangement
      ? buildArchetypeArrangementBody(archetype.id, arrangement.id, content, { design, palette, provide })
      : buildDesignLanguageBody(design, content));

  const theme = {
    preset: 'custom' as const,
    tokens: derivePaletteTokens(palette),
    palette,
    design,
    ...(fontId && { fontId }),
    ...(displayFontId && { displayFontId }),
    ...(density !== 'regular' && { density }),
  };
  // The archetype's width comes before the design's, so a design sets the width only where the
  // archetype gives none.
  const width = archetypePageWidth(archetypeId, arrangement?.id) ?? getDesign(design)?.pageWidth ?? 'default';
  return previewSpec(
    { name: content.title, theme },
    state,
    { width },
    wrapWithNav(designOptionNav(option), content, body),
  );
}

/**
 * Reads just the arrangement and accent of the option: its palette, fonts, density, nav and own
 * components have no effect on a desktop preview.
 */
function buildRarezazPreviewSpec(content: Content, option: DesignProposal, archetype: RarezazArchetype): AppSpec {
  const arrangement = getRarezazArrangement(archetype.id, option.arrangement) ?? archetype.arrangements[0];
  const { titleBar, initial, vibrancy } = rarezazWindowDefaults(archetype.id, arrangement.id) ?? {};
  const { accent } = option;
  const meta = {
    name: content.title,
    target: 'rarezaz',
    theme: { preset: 'rarezaz-native', ...(typeof accent === 'number' && { accent }) },
    rarezaz: { window: { titleBar, initial, ...(vibrancy && { vibrancy }) }, sessions: 'hidden' },
  } as const;

  // These values seed keys that the skeleton's fields bind to: `draftTitle` and `draftDetail` for
  // the inspector, `body` for the editor, and `nav` with "v0" for the first source-list entry.
  // Renaming a key here means renaming its binding there.
  const { title: draftTitle, detail: draftDetail = '' } = firstItem(content);
  const body = joinParts('\n\n', content.title, content.subtitle, ...content.items.map(itemLine));
  const state = { nav: 'v0', ...sampleState(content), body, draftTitle, draftDetail };
  return previewSpec(meta, state, {}, buildRarezazArchetypeSkeleton(archetype.id, arrangement.id, content));
}

/** An option's own components, or undefined if it has none or any of them is invalid. */
function validatePreviewMainComponents(main: DesignProposal['main']): ComponentNode[] | undefined {
  // An absent or empty list fails the parse just like an invalid one, so `data` is undefined and
  // the caller falls through to a template.
  const roots = ComponentSchema.array().min(1).safeParse(main).data;
  // The separate prefix keeps these ids clear of the "dp-1", "dp-2" series given to the frame
  // later.
  return roots && assignNodeIds(roots, 'dp-main-');
}

function wrapWithNav(nav: DesignNavId | undefined, { title: brand, navItems = [] }: Content, body: Nodes): Nodes {
  if (!nav || navItems.length < 2) return body;
  // Only the first link points at the real page; three labels give "main", "#area-1" and
  // "#area-2".
  const links = navItems.map((label, index) => ({ label, to: index === 0 ? 'main' : `#area-${index}` }));
  return nav === 'side'
    ? previewNode('SideNav', { brand, links }, body)
    : [previewNode('Navbar', { brand, links }, []), body];
}

function previewSpec(
  meta: Omit<AppSpec['meta'], 'id'>,
  initialState: Record<string, unknown>,
  page: Props<'Page'>,
  body: Nodes,
): AppSpec {
  // Ids are given last, once any nav is in place, so that the frame is numbered too.
  const children = assignNodeIds(flatten(body), 'dp-');
  return {
    version: '0.1',
    meta: { id: 'design-preview', ...meta },
    session: { scope: 'app', initialState },
    pages: { main: { id: 'design-preview-page', type: 'Page', ...page, children } },
  };
}
