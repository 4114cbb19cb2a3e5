/*
 * Measures three costs of the local SQLite store: bulk inserts and a full read through the query
 * builder, each as a ratio to the same SQL run straight on the driver, and the creation of a
 * database file with its schema in milliseconds. Inserting and reading share one in-memory
 * database, so the table is emptied and refilled between them. Each figure is returned beside its
 * limit.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SQLInputValue } from 'node:sqlite';
import { ensureLocalPlatformSchema } from '#infra/db/local-schema.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { apps, sessionLogs, sessions, users } from '#infra/db/schema.ts';
import { type Bench, medianMs, medianRatio } from './support/measure.ts';

function openWithSchema(path: string) {
  const local = createLocalSqliteDb(path);
  ensureLocalPlatformSchema(local);
  return local;
}

const bench: Bench = async () => {
  const local = openWithSchema(':memory:');
  const { sqlite } = local;
  const createdAt = new Date();
  const app = { id: 'app', ownerId: 'user', slug: 'app', name: 'App', spec: {}, createdAt, updatedAt: createdAt };
  await local.insert(users).values({ id: 'user', email: 'user', createdAt });
  await local.insert(apps).values(app);
  await local.insert(sessions).values({ id: 'session', ownerId: 'user', appId: 'app', createdAt });

  // Among the large tables this one is the cheapest for the driver, so the query builder's overhead shows most.
  const row = { ownerId: 'user', sessionId: 'session', appId: 'app', kind: 'operation.call', createdAt } as const;
  const insert = (id: number) => local.insert(sessionLogs).values({ ...row, id: `${id}`, payload: { id } });
  const ids = Array.from({ length: 5000 }, (_, id) => id);
  // The driver's side runs the SQL that the builder generates, so the ratio compares two ways to
  // issue one statement, not two statements.
  const { sql } = insert(0).toSQL();
  const values = ids.map(id => insert(id).toSQL().params as SQLInputValue[]);
  const inserting = await medianRatio(
    () => local.batch(ids.map(insert)),
    () => {
      // One transaction for the whole loop. Without it, each of the 5,000 inserts would be a
      // commit of its own and slow the base.
      sqlite.exec('BEGIN');
      const statement = sqlite.prepare(sql);
      for (const row of values) statement.run(...row);
      sqlite.exec('COMMIT');
    },
    { reset: () => sqlite.exec('DELETE FROM session_logs') },
  );
  // The reset runs before a measurement, not after, so the last round leaves its 5,000 rows
  // behind.
  sqlite.exec('DELETE FROM session_logs');

  await local.batch(ids.slice(0, 1000).map(insert));
  const { sql: select } = local.select().from(sessionLogs).toSQL();
  const reading = await medianRatio(
    () => local.select().from(sessionLogs).all(),
    () => sqlite.prepare(select).all(),
    { rounds: 100 },
  );
  local.close();

  const folder = mkdtempSync(join(tmpdir(), 'kivo-bench-'));
  // Each run needs a new file, warm-up included: 5 + 30 runs make `0.db` to `34.db`. A reused name
  // would open a database that already has its schema.
  let opened = 0;
  const opening = await medianMs(() => openWithSchema(join(folder, `${opened++}.db`)).close());
  rmSync(folder, { recursive: true });

  return [
    { name: 'read 1,000 rows, against the bare driver', measured: reading, limit: 2.5, unit: 'times' },
    { name: 'insert 5,000 rows with one query builder each', measured: inserting, limit: 12, unit: 'times' },
    { name: 'create a database with its schema', measured: opening, limit: 60, unit: 'ms' },
  ];
};

export default bench;
