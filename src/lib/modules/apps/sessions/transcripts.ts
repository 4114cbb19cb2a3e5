// The transcripts of agents, kept entry by entry as their runtime wrote them, with marks of the platform in between.
import { and, asc, desc, eq, inArray, ne, type SQL } from 'drizzle-orm';
import { isPlainRecord } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { innerAgentSessionEntries, sdkSessionEntries, skillBuilderSessionEntries } from '#infra/db/schema.ts';
import { replayEntries, type TranscriptEntry, type UiMessage } from '#platform/agent/transcript-replay.ts';

export type EntryTable = typeof innerAgentSessionEntries | typeof sdkSessionEntries | typeof skillBuilderSessionEntries;

export interface TranscriptKey {
  readonly sessionId: string;
  /** Which of the session's transcripts; empty for the main one. */
  readonly subpath?: string;
}

/** What an agent's runtime keeps its transcripts in. It never sees the platform's marks. */
export interface EntryStore {
  /** Adds entries at the end. One that is there already is not stored again. */
  append(key: TranscriptKey, entries: readonly TranscriptEntry[]): Promise<void>;
  load(key: TranscriptKey): Promise<unknown[] | null>;
  delete(key: TranscriptKey): Promise<void>;
  /** The session's transcripts beside the main one. */
  listSubkeys(key: TranscriptKey): Promise<string[]>;
}

/** Where a session keeps its conversation with one of the app's agents. */
export const innerAgentSubpath = (agentName: string): string => `agents/${agentName}`;

const transcriptOf = (table: EntryTable, { sessionId, subpath = '' }: TranscriptKey): SQL | undefined =>
  and(eq(table.sessionId, sessionId), eq(table.subpath, subpath));

export function createKivoSessionStore(table: EntryTable): EntryStore {
  return {
    async append(key, entries) {
      if (entries.length === 0) return;
      const { sessionId, subpath = '' } = key;
      const createdAt = new Date();
      let position = await nextPosition(table, key);
      for (const payload of entries) {
        const { uuid: own, type } = payload;
        const uuid = typeof own === 'string' && own !== '' ? own : `__nouuid__:${subpath}:${position}:${type}`;
        await db.insert(table).values({ sessionId, subpath, uuid, position, payload, createdAt }).onConflictDoNothing();
        position++;
      }
    },

    async load(key) {
      const entries = await readPayloads(table, key, ['sdk']);
      return entries.length > 0 ? entries : null;
    },

    async delete(key) {
      await db.delete(table).where(transcriptOf(table, key));
    },

    async listSubkeys({ sessionId }) {
      const others = and(eq(table.sessionId, sessionId), ne(table.subpath, ''));
      const rows = await db.selectDistinct({ subpath: table.subpath }).from(table).where(others);
      return rows.map(row => row.subpath);
    },
  };
}

export const builderSessionStore = createKivoSessionStore(sdkSessionEntries);
export const innerAgentSessionStore = createKivoSessionStore(innerAgentSessionEntries);
export const skillBuilderSessionStore = createKivoSessionStore(skillBuilderSessionEntries);

/** The place after the last entry of a transcript. */
export async function nextPosition(table: EntryTable, key: TranscriptKey): Promise<number> {
  const last = db.select({ position: table.position }).from(table).where(transcriptOf(table, key));
  const row = await last.orderBy(desc(table.position)).limit(1).get();
  return row ? row.position + 1 : 0;
}

async function readPayloads(table: EntryTable, key: TranscriptKey, kinds: ('sdk' | 'kivo')[]): Promise<unknown[]> {
  const rows = await db
    .select({ payload: table.payload })
    .from(table)
    .where(and(transcriptOf(table, key), inArray(table.kind, kinds)))
    .orderBy(asc(table.position));
  return rows.map(row => row.payload);
}

/** A stored conversation as the chat messages that a window shows. */
export async function listUiMessages(table: EntryTable, sessionId: string, subpath: string): Promise<UiMessage[]> {
  const entries = await readPayloads(table, { sessionId, subpath }, ['sdk', 'kivo']);
  return replayEntries(
    entries.filter((entry): entry is TranscriptEntry => isPlainRecord(entry) && typeof entry.type === 'string'),
  );
}
