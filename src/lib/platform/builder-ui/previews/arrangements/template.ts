// The contract of an arrangement's template, and the blocks that depend on the option's look.
import type { ThemePalette } from '#platform/dsl/document/app-theme.ts';
import type { DesignId } from '#platform/dsl/document/design-ids.ts';
import { displayTitle, plainTitle, subtitle } from '../blocks/content-blocks.ts';
import { type Nodes, previewNode } from '../blocks/nodes.ts';
import { type Content, hslToHex } from '../blocks/sample-data.ts';

export interface TemplateContext {
  readonly design: DesignId;
  readonly palette: ThemePalette;
  /** Adds a key to the preview's session state and returns the template string that reads it. */
  provide(key: string, value: unknown): string;
}

export type Template = (content: Content, context: TemplateContext) => Nodes;

/** By "archetype:arrangement". */
export type Templates = Readonly<Record<`${string}:${string}`, Template>>;

const DISPLAY_TITLE_DESIGNS: readonly DesignId[] = [
  'magazine',
  'swiss',
  'poster',
  'bento',
  'exhibit',
  'fresh',
  'luxe',
  'playful',
  'sporty',
  'broadsheet',
  'bauhaus',
];

export const titleHeading: Template = (content, { design }) =>
  DISPLAY_TITLE_DESIGNS.includes(design) ? displayTitle(content) : plainTitle(content);

export const designedIntro: Template = (content, context) => [titleHeading(content, context), subtitle(content)];

export function heatMatrix(
  { hue, appearance }: ThemePalette,
  props: { square?: true; showValues?: true; source?: string },
): Nodes {
  const [from, to] =
    appearance === 'dark'
      ? [hslToHex(hue, 18, 20), hslToHex(hue, 70, 58)]
      : [hslToHex(hue, 35, 93), hslToHex(hue, 70, 45)];
  const scale = { min: 0, max: 4, from, to };
  return previewNode('Matrix', { source: '{{ state.heat }}', colorMode: 'scale', scale, gap: 'sm', ...props });
}
