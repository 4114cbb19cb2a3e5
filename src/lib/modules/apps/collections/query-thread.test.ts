import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { sql } from 'drizzle-orm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { QueryThread } from './query-thread.ts';

test('a change that waits long for other writes still knows which rows to change', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-thread-'));
  const file = join(folder, 'data.db');
  const { sqlite, close } = createLocalSqliteDb(file);
  onTestFinished(() => {
    // Ends the thread.
    vi.runAllTimers();
    vi.useRealTimers();
    close();
    rmSync(folder, { recursive: true });
  });
  sqlite.exec('CREATE TABLE notes (id); INSERT INTO notes VALUES (1), (2), (3)');

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const waiting = Promise.withResolvers<void>();
  const others = Promise.withResolvers<void>();
  const thread = new QueryThread({
    file,
    async runWrite(write) {
      waiting.resolve();
      await others.promise;
      return write();
    },
  });
  const changed = thread.change(
    sql`SELECT id FROM notes WHERE id > 1`,
    sql`DELETE FROM notes WHERE id IN (SELECT id FROM temp.found)`,
  );
  await waiting.promise;
  vi.advanceTimersByTime(60_000);
  others.resolve();
  expect(await changed).toBe(2);
  // Afterwards the thread ends, and the next query starts another.
  vi.advanceTimersByTime(60_000);
  expect(await thread.all(sql`SELECT id FROM notes`)).toEqual([{ id: 1 }]);
});
