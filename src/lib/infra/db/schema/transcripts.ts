/*
 * Builds three transcript tables with one function, so a change to its columns changes all three.
 * Within a session and subpath, `uuid` identifies an entry and `position` orders it. Appending the
 * same entry again fails on the unique index, but nothing stops two entries from sharing a
 * position.
 */
import { type AnySQLiteColumn, index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { sessions } from './apps.ts';
import { belongsTo, instant, json } from './columns.ts';
import { skillBuilderSessions } from './skills.ts';

/** All transcript tables share one shape: "sdk" entries come from the agent runtime, "kivo" entries are our markers. */
const transcript = <Name extends string>(name: Name, session: () => AnySQLiteColumn) =>
  sqliteTable(
    name,
    {
      sessionId: belongsTo('session_id', session),
      subpath: text('subpath').notNull().default(''),
      uuid: text('uuid').notNull(),
      position: integer('position').notNull(),
      kind: text('kind', { enum: ['sdk', 'kivo'] })
        .notNull()
        .default('sdk'),
      payload: json('payload').notNull(),
      createdAt: instant('created_at').notNull(),
    },
    table => [
      uniqueIndex(`${name}_pk`).on(table.sessionId, table.subpath, table.uuid),
      index(`${name}_order_idx`).on(table.sessionId, table.subpath, table.position),
      index(`${name}_kind_idx`).on(table.sessionId, table.kind, table.position),
    ],
  );

export const sdkSessionEntries = transcript('sdk_session_entries', () => sessions.id);
/**
 * Has the same parent table as `sdkSessionEntries`, but its own rows, so the two transcripts of a
 * session number their positions independently.
 */
export const innerAgentSessionEntries = transcript('inner_agent_session_entries', () => sessions.id);
export const skillBuilderSessionEntries = transcript('skill_builder_session_entries', () => skillBuilderSessions.id);
