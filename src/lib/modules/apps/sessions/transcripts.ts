import { and, asc, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import type { innerAgentSessionEntries, sdkSessionEntries, skillBuilderSessionEntries } from '#infra/db/schema.ts';
import { replayEntries, type TranscriptEntry, type UiMessage } from '#platform/agent/transcript-replay.ts';
import { isPlainRecord } from '#platform/dsl/records.ts';

type EntryTable = typeof innerAgentSessionEntries | typeof sdkSessionEntries | typeof skillBuilderSessionEntries;

/** Where a session keeps its conversation with one of the app's agents. */
export const innerAgentSubpath = (agentName: string): string => `agents/${agentName}`;

/** A stored conversation as chat messages. */
export async function listUiMessages(table: EntryTable, sessionId: string, subpath: string): Promise<UiMessage[]> {
  const rows = await db
    .select({ payload: table.payload })
    .from(table)
    .where(and(eq(table.sessionId, sessionId), eq(table.subpath, subpath)))
    .orderBy(asc(table.position));
  return replayEntries(rows.map(({ payload }) => payload).filter(isEntry));
}

const isEntry = (payload: unknown): payload is TranscriptEntry =>
  isPlainRecord(payload) && typeof payload.type === 'string';
