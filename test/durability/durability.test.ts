/*
 * Starts a writer process again and again on one folder, kills it at a random point each time, and
 * checks that what it reported as written is still there. The lines a writer prints are its
 * acknowledgements, and they pile up over the rounds of a run, so each check also covers what
 * earlier rounds wrote. The check compares these lines with the SQLite database, and the database
 * with the files on disk. Four such runs go side by side, each in its own folder, and a round
 * starts from whatever the kill before it left behind.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdirSync, mkdtempSync, openSync, readdirSync, readSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import { build } from 'rolldown';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { EXTERNAL_PACKAGES, programBundles } from '../../rolldown.config.ts';

// Bundled: loading its modules one by one would take most of each writer's short life.
const bundle = mkdtempSync(join(tmpdir(), 'kivo-writer-'));
const writer = join(bundle, 'writer.mjs');
beforeAll(async () => {
  const input = join(import.meta.dirname, 'writer.ts');
  const output = { dir: bundle, entryFileNames: 'writer.mjs' };
  await build({ input, platform: 'node', external: EXTERNAL_PACKAGES, plugins: [programBundles], output });
});
afterAll(() => rmSync(bundle, { recursive: true }));

/** Runs a writer in the folder and kills it at a random moment. Returns the writes it acknowledged. */
async function writeAndKill(folder: string): Promise<string[]> {
  const child = spawn(process.execPath, [writer, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.on('data', text => (output += text));
  // Listens before the loop, because the event comes once and a later listener could wait for it
  // forever.
  const closed = once(child, 'close');
  // Count writes, not time: on a slow machine a timed kill would always come before the first file.
  const enough = Math.ceil(Math.random() * 20);
  const start = performance.now();
  // Each acknowledgement ends with a line break, so the parts minus one are the complete lines:
  // "session a\nfile b\n" splits into three parts and counts as 2.
  for (let written = 0; written < enough; written = output.split('\n').length - 1) {
    // Without `closed`, a writer that ends by itself would leave this waiting for output that
    // never comes.
    await Promise.race([once(child.stdout, 'data'), closed]);
    if (child.exitCode !== null) break;
  }
  // Adds a random part of the average time per write, so that the kill can also land in the middle
  // of one. If 12 writes took 600 ms, the pause is at most 50 ms.
  await sleep((Math.random() * (performance.now() - start)) / enough);
  child.kill('SIGKILL');
  // The event comes after stdout has ended, so `output` then holds everything that the writer
  // printed.
  const [, signal] = await closed;
  expect(signal).toBe('SIGKILL');
  // The last part is either empty or a line that was cut off, and neither is an acknowledgement.
  return output.split('\n').slice(0, -1);
}

function firstNumber(path: string): number {
  const file = openSync(path, 'r');
  const bytes = Buffer.alloc(4);
  readSync(file, bytes);
  closeSync(file);
  return bytes.readUInt32LE();
}

/** The number of rows by batch. */
function collectionBatches(db: DatabaseSync): Map<unknown, unknown> {
  // In GLOB, unlike in LIKE, the underscore stands for itself. The table is missing until the
  // first rows are stored, which counts as no batches.
  const table = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND name GLOB 'c_*'").get()?.name;
  if (!table) return new Map();
  const query = `SELECT data ->> 'batch', count(*) FROM ${table} GROUP BY 1`;
  return new Map(db.prepare(query, { returnArrays: true }).all() as unknown as [unknown, unknown][]);
}

function check(folder: string, acknowledged: readonly string[]) {
  const db = new DatabaseSync(join(folder, 'data.db'));
  const ids = (query: string) => new Set<unknown>(db.prepare(query, { returnArrays: true }).all().flat());
  expect(db.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
  const batches = collectionBatches(db);
  // A batch is inserted whole, as 1000 rows, so another count means that part of one was stored.
  expect(new Set(batches.values())).toBeOneOf([new Set(), new Set([1000])]);
  const known = { session: ids('SELECT id FROM sessions'), file: ids('SELECT id FROM files'), rows: batches };
  // The first word of a line picks the collection to search: "file 12" looks for 12 among the file
  // ids. Batches are a Map, whose keys serve as the ids.
  const lost = acknowledged.filter(line => {
    const [kind, id] = line.split(' ') as [keyof typeof known, string];
    return !known[kind].has(id);
  });
  expect(lost).toEqual([]);
  // The writer stores a session and its log together under the same id, so an id in just one table
  // means that half of the write survived.
  expect(ids('SELECT id FROM session_logs')).toEqual(known.session);
  // The writer reuses a few names, and a name may have at most one current file.
  const twice = 'SELECT name FROM files WHERE superseded_at IS NULL GROUP BY name HAVING count(*) > 1';
  expect(db.prepare(twice).all()).toEqual([]);
  const assets = join(folder, 'files/owner/asset');
  // A kill may come before the first file.
  mkdirSync(assets, { recursive: true });
  const stored = new Map(readdirSync(assets).map(name => [name, statSync(join(assets, name)).size]));
  // The writer puts the length in front of the content, so a file of 5000 bytes must begin with
  // the number 5000.
  for (const [name, size] of stored) expect(firstNumber(join(assets, name))).toBe(size);
  // A row needs its file. A file without a row is accepted here, since a kill can fall between the
  // two.
  for (const { id, size } of db.prepare('SELECT id, size FROM files').all())
    expect(stored.get(id as string)).toBe(size);
  db.close();
  // Opening the store removes the killed writer's temporary files.
  new FsObjectStore(join(folder, 'files'));
  expect(readdirSync(join(folder, 'files'))).toEqual(['owner']);
}

test('a host that is killed at any moment loses nothing that it acknowledged', async () => {
  const run = async () => {
    const folder = mkdtempSync(join(tmpdir(), 'kivo-kill-'));
    try {
      const acknowledged: string[] = [];
      for (let time = 0; time < 8; time++) {
        acknowledged.push(...(await writeAndKill(folder)));
        check(folder, acknowledged);
      }
      return acknowledged;
    } finally {
      rmSync(folder, { recursive: true });
    }
  };
  const acknowledged = (await Promise.all([run(), run(), run(), run()])).flat();
  // Without this, runs in which some kind of write was never acknowledged would pass without
  // having tested it.
  expect(new Set(acknowledged.map(line => line.split(' ')[0]))).toEqual(new Set(['session', 'file', 'rows']));
});
