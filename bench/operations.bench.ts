import { randomUUID } from 'node:crypto';
import { DatabaseSync } from 'node:sqlite';
import { db } from '#infra/db/db.ts';
import { sessions } from '#infra/db/schema.ts';
import { accessContextFor, EMPTY_ACCESS_POLICY } from '#platform/dsl/access/access.ts';
import { invokeOperation, invokeUnlogged } from '#platform/operations/invoke.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { type Bench, medianRatio } from './support/measure.ts';

const TABLE =
  'CREATE TABLE notes (id TEXT PRIMARY KEY, data TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, owner_key TEXT)';

const makeRows = (count: number) =>
  Array.from({ length: count }, (_, n) => ({ n, title: `Note ${n}`, done: n % 2 === 0, tags: ['home', 'garden'] }));

/** The baseline without the platform: one connection, one prepared statement. */
function bareCollection() {
  const sqlite = new DatabaseSync(':memory:');
  sqlite.exec(TABLE);
  const insert = sqlite.prepare(
    'INSERT INTO notes (id, data, version, created_at, updated_at) VALUES (?, json(?), 0, ?, ?)',
  );
  const select = sqlite.prepare('SELECT id, version, data FROM notes');
  return {
    insert(rows: readonly object[]) {
      const now = Date.now();
      sqlite.exec('BEGIN');
      for (const row of rows) insert.run(randomUUID(), JSON.stringify(row), now, now);
      sqlite.exec('COMMIT');
    },
    query: () => select.all().map(row => JSON.parse(String(row.data))),
  };
}

const bench: Bench = async () => {
  const data = openPlatformData();
  await addApp('app', await addUser('ada'));
  await db.insert(sessions).values({ id: 's', appId: 'app', ownerId: 'ada', createdAt: new Date() });
  const context = {
    tenantId: 'ada',
    appId: 'app',
    sessionId: 's',
    viewer: { kind: 'user', id: 'ada' },
    access: accessContextFor(EMPTY_ACCESS_POLICY, { isOwner: true, signedIn: true }),
  } as const;

  const hundred = makeRows(100);
  const bare = bareCollection();
  bare.insert(hundred);
  await invokeUnlogged('platform.db.insert', { collection: 'read', rows: hundred }, context);
  // With fewer rounds, the figure is that of code that V8 has yet to optimize, and varies by a third.
  const query = await medianRatio(
    () => invokeOperation('platform.db.query', { collection: 'read' }, context),
    bare.query,
    { rounds: 500, warmUp: 2000 },
  );

  const thousand = makeRows(1000);
  const insert = await medianRatio(
    () => invokeOperation('platform.db.insert', { collection: 'write', rows: thousand }, context),
    () => bare.insert(thousand),
    { warmUp: 100 },
  );
  data.close();
  return [
    { name: 'query 100 rows by name, against a bare query', measured: query, limit: 2.2, unit: 'times' },
    { name: 'insert 1,000 rows, against a bare loop', measured: insert, limit: 2, unit: 'times' },
  ];
};
export default bench;
