/*
 * Merges the template tables of the archetype groups into one lookup and, for an archetype and an
 * arrangement, runs the matching template on the content and context to get the nodes of the page
 * body.
 */
import type { Nodes } from '../blocks/nodes.ts';
import type { Content } from '../blocks/sample-data.ts';
import { BROWSING_TEMPLATES } from './browsing.ts';
import { COMMUNITY_TEMPLATES } from './community.ts';
import { FORM_TEMPLATES } from './forms.ts';
import { PLACES_TEMPLATES } from './places.ts';
import { defaultTemplate, PROGRESS_TEMPLATES } from './progress.ts';
import { PUBLISHING_TEMPLATES } from './publishing.ts';
import { SCHEDULE_TEMPLATES } from './schedule.ts';
import { STORE_TEMPLATES } from './store.ts';
import type { TemplateContext, Templates } from './template.ts';
import { WORK_TEMPLATES } from './work.ts';

/**
 * Later spreads replace earlier ones on an equal key, so keys must stay unique across the tables.
 */
const TEMPLATES: Templates = {
  ...WORK_TEMPLATES,
  ...BROWSING_TEMPLATES,
  ...PUBLISHING_TEMPLATES,
  ...FORM_TEMPLATES,
  ...PROGRESS_TEMPLATES,
  ...COMMUNITY_TEMPLATES,
  ...STORE_TEMPLATES,
  ...SCHEDULE_TEMPLATES,
  ...PLACES_TEMPLATES,
};

/** The page body of a web archetype in one of its arrangements. */
export function buildArchetypeArrangementBody(
  archetypeId: string,
  arrangementId: string,
  content: Content,
  context: TemplateContext,
): Nodes {
  // A pair without an entry gets the template of "game:board" rather than an error.
  return (TEMPLATES[`${archetypeId}:${arrangementId}`] ?? defaultTemplate)(content, context);
}
