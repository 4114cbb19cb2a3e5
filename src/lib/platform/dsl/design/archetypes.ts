/*
 * Joins the archetype ids to their data and looks up archetypes, their arrangements and page
 * widths; an unknown or undefined id gives undefined rather than an error.
 */
import { ARCHETYPE_IDS } from '../document/design-ids.ts';
import { ARCHETYPES, type ArchetypeArrangement, type PageWidth, type ProductArchetype } from './archetype-catalog.ts';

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
  // The arrangement's width wins if it has one: `dashboard` with `report` gives `default`, with an
  // unknown arrangement the archetype's `wide`.
  return getArrangement(archetypeId, arrangementId)?.pageWidth ?? getArchetype(archetypeId)?.pageWidth;
}
