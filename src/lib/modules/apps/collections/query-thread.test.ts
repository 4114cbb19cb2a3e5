/*
 * These tests run `QueryThread` on a temporary SQLite file and pass in their own `runWrite`, which
 * decides when a write gets its turn. By delaying, recording or blocking that turn, they check
 * when the thread asks for it and how long the thread lives.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sql } from 'drizzle-orm';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DbSharing } from '#infra/db/handle.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { QueryThread } from './query-thread.ts';
import { createTableSql, ensureCompositeIndex } from './store.ts';

type RunWrite = ConstructorParameters<typeof QueryThread>[0]['runWrite'];

function openThread(runWrite: RunWrite) {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-thread-'));
  const file = join(folder, 'data.db');
  const { sqlite, close, sharing } = createLocalSqliteDb(file);
  sqlite.exec('CREATE TABLE notes (id); INSERT INTO notes VALUES (1), (2), (3)');
  // Faked before the thread exists, so that its idle timer obeys the test.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    // Ends the thread.
    vi.runAllTimers();
    // Only after the fake idle timer has fired, since real timers would leave it pending.
    vi.useRealTimers();
    close();
    rmSync(folder, { recursive: true });
  });
  return new QueryThread({ ...(sharing as DbSharing), runWrite });
}

test('a change that waits long for other writes still knows which rows to change', async () => {
  const waiting = Promise.withResolvers<void>();
  const others = Promise.withResolvers<void>();
  const thread = openThread(async write => {
    waiting.resolve();
    await others.promise;
    return write();
  });
  const changed = thread.change(
    sql`SELECT id FROM notes WHERE id > 1`,
    sql`DELETE FROM notes WHERE id IN (SELECT id FROM temp.found)`,
  );
  // By now the found rows are in a temp table, which is lost if the thread's connection ends.
  await waiting.promise;
  // Six idle periods of 10 seconds pass, and each must renew the timer because a write is still
  // queued.
  vi.advanceTimersByTime(60_000);
  others.resolve();
  expect(await changed).toBe(2);
  // Afterwards the thread ends, and the next query starts another.
  vi.advanceTimersByTime(60_000);
  expect(await thread.all(sql`SELECT id FROM notes`)).toEqual([{ id: 1 }]);
});

test('others can write while the thread starts', async () => {
  const steps: string[] = [];
  // Node emits `worker` when a thread is created, which has to come before the turn to write is
  // taken.
  process.once('worker', () => steps.push('start'));
  const thread = openThread(write => {
    steps.push('write');
    return write();
  });
  await thread.run(sql`DELETE FROM notes`);
  expect(steps).toEqual(['start', 'write']);
});

test('a filter that has its index does not wait for other writes', async () => {
  let isBusy = false;
  // Once busy, a write never settles, so the second call passes only if it finds the index without
  // asking for a turn.
  const thread = openThread(write => (isBusy ? new Promise(() => {}) : write()));
  const id = randomUUID();
  await thread.run(createTableSql(id));
  await ensureCompositeIndex(thread, id, ['kind'], false);
  isBusy = true;
  expect(await ensureCompositeIndex(thread, id, ['kind'], false)).toBe(true);
});
