// Agent transcripts: the entries written by the agent runtime, interleaved with the platform's own markers.
import { randomUUID } from 'node:crypto';
import { and, asc, desc, eq, inArray, ne, type SQL } from 'drizzle-orm';
import { isPlainRecord } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { innerAgentSessionEntries, sdkSessionEntries, skillBuilderSessionEntries } from '#infra/db/schema.ts';
import { replayEntries, type TranscriptEntry, type UiMessage } from '#platform/agent/transcript-replay.ts';

export const BUILDER_ENTRY_TABLE = sdkSessionEntries;
export const INNER_AGENT_ENTRY_TABLE = innerAgentSessionEntries;
export const SKILL_BUILDER_ENTRY_TABLE = skillBuilderSessionEntries;

export type EntryTable = typeof BUILDER_ENTRY_TABLE | typeof INNER_AGENT_ENTRY_TABLE | typeof SKILL_BUILDER_ENTRY_TABLE;

export interface TranscriptKey {
  readonly sessionId: string;
  /** Which of the session's transcripts; empty for the main one. */
  readonly subpath?: string;
}

/** The transcript store of an agent runtime. It never returns the platform's markers. */
export interface EntryStore {
  /** Appends entries, skipping those whose uuid is already stored. */
  append(key: TranscriptKey, entries: readonly TranscriptEntry[]): Promise<void>;
  load(key: TranscriptKey): Promise<unknown[] | null>;
  delete(key: TranscriptKey): Promise<void>;
  /** The subpaths of the session's transcripts other than the main one. */
  listSubkeys(key: TranscriptKey): Promise<string[]>;
}

/** The subpath of a session's transcript with one of the app's agents. */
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

export const builderSessionStore = createKivoSessionStore(BUILDER_ENTRY_TABLE);
export const innerAgentSessionStore = createKivoSessionStore(INNER_AGENT_ENTRY_TABLE);
export const skillBuilderSessionStore = createKivoSessionStore(SKILL_BUILDER_ENTRY_TABLE);

/** The position after a transcript's last entry. */
export async function nextPosition(table: EntryTable, key: TranscriptKey): Promise<number> {
  const last = db.select({ position: table.position }).from(table).where(transcriptOf(table, key));
  const row = await last.orderBy(desc(table.position)).limit(1).get();
  return row ? row.position + 1 : 0;
}

/** Whether the agent runtime has written to the transcript. The platform's own markers don't count. */
export async function hasAgentEntries(table: EntryTable, key: TranscriptKey): Promise<boolean> {
  const byAgent = and(transcriptOf(table, key), eq(table.kind, 'sdk'));
  return (await db.select({ uuid: table.uuid }).from(table).where(byAgent).limit(1).get()) !== undefined;
}

/** Appends the anchor that holds a prompt as it was given. A replay shows it for the user entry that follows. */
export async function appendInnerAgentUserPrompt(
  key: TranscriptKey,
  text: string,
): Promise<{ remove(): Promise<void> }> {
  const table = INNER_AGENT_ENTRY_TABLE;
  const uuid = `kivo-${randomUUID()}`;
  const position = await nextPosition(table, key);
  const payload = { type: 'kivo:user-prompt', text };
  await db.insert(table).values({ ...key, uuid, position, kind: 'kivo', payload, createdAt: new Date() });
  return {
    async remove() {
      await db.delete(table).where(and(transcriptOf(table, key), eq(table.uuid, uuid)));
    },
  };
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
