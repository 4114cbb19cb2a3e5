/*
 * Loads an agent's skills with their files in one query, then puts them in the order asked for,
 * since the query itself promises none.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { tenantSkillFiles, tenantSkills } from '#infra/db/schema.ts';
import type { AgentSkill } from '../operations/agent-invoke.ts';

/** The tenant's skills in the order of `names`, repeats included. Unknown names are skipped. */
export async function getUlvoSkillsForInvocation(tenantId: string, names: readonly string[]): Promise<AgentSkill[]> {
  // Saves the query when an agent has no skills.
  if (names.length === 0) return [];
  const { path, content, isBinary, skillId } = tenantSkillFiles;
  const rows = await db
    .select({ name: tenantSkills.name, file: { path, content, isBinary } })
    .from(tenantSkills)
    .leftJoin(tenantSkillFiles, eq(skillId, tenantSkills.id))
    .where(and(eq(tenantSkills.ownerId, tenantId), inArray(tenantSkills.name, [...names])));
  const rowsByName = Map.groupBy(rows, row => row.name);
  return names.flatMap(name => {
    // The left join gives a skill without files one row with a null file, so it yields an empty
    // list. An unknown name has no rows and yields undefined.
    const files = rowsByName.get(name)?.flatMap(row => row.file ?? []);
    return files ? [{ name, files }] : [];
  });
}
