import type { AppTheme } from './app-theme.ts';
import { ARCHETYPES, type ArchetypeArrangement, type PageWidth, type ProductArchetype } from './archetype-catalog.ts';
import { ARCHETYPE_IDS, type DensityId } from './design-ids.ts';

export const ARCHETYPE_CATALOG: readonly ProductArchetype[] = ARCHETYPE_IDS.map(id => ({ id, ...ARCHETYPES[id] }));

export function getArchetype(id: string | undefined): ProductArchetype | undefined {
  return ARCHETYPE_CATALOG.find(archetype => archetype.id === id);
}

export function getArrangement(
  archetypeId: string | undefined,
  arrangementId: string | undefined,
): ArchetypeArrangement | undefined {
  return getArchetype(archetypeId)?.arrangements.find(({ id }) => id === arrangementId);
}

export function archetypePageWidth(
  archetypeId: string | undefined,
  arrangementId: string | undefined,
): PageWidth | undefined {
  return getArrangement(archetypeId, arrangementId)?.pageWidth ?? getArchetype(archetypeId)?.pageWidth;
}

/** The density that the stylesheet has to know of: the regular one is how everything is drawn anyway. */
export function themeDensity(theme: AppTheme | undefined): Exclude<DensityId, 'regular'> | undefined {
  return theme?.density === 'regular' ? undefined : theme?.density;
}
