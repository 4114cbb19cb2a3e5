// Access to the platform database. `db` resolves on every use: to the request's database, otherwise the cloud
// deployment's, otherwise the local one that the host installed at start-up.
import { getKivoCloudflareEnv } from '../cloud-env.ts';
import { getContextDb } from '../request-context.ts';
import { createD1Db } from './d1.ts';
import type { D1Binding } from './d1-binding.ts';
import type { Db, Runnable, Statement } from './handle.ts';

let local: Db | undefined;

export function installLocalDb(handle: Db | undefined): void {
  local = handle;
}
export const getLocalDb = (): Db | undefined => local;

const cloudHandles = new WeakMap<object, Db>();

/** The handle for a D1 binding, cached per binding. */
export const handleFor = (binding: object): Db =>
  cloudHandles.getOrInsertComputed(binding, () => createD1Db(binding as D1Binding));

export function cloudflareDb(): Db | undefined {
  const binding = getKivoCloudflareEnv()?.DB;
  return typeof binding === 'object' && binding !== null ? handleFor(binding) : undefined;
}

/** The database that `db` currently resolves to. */
export function activeDb(): Db {
  const handle = getContextDb() ?? cloudflareDb() ?? local;
  if (handle) return handle;
  throw new Error('Cloudflare D1 binding DB is required; no local DB runtime is installed.');
}

/**
 * Prepares a frequent statement once for each database. Building its text takes several times as long as running it.
 */
export function preparedOnce<Prepared>(prepare: (handle: Db) => Prepared): () => Prepared {
  const prepared = new WeakMap<Db, Prepared>();
  return () => prepared.getOrInsertComputed(activeDb(), prepare);
}

export const db = new Proxy({} as Db, {
  get(_, name) {
    const handle = activeDb();
    const member: unknown = Reflect.get(handle, name, handle);
    return typeof member === 'function' ? member.bind(handle) : member;
  },
});

/** Runs the statements that `build` returns in one transaction. Resolves to the number of rows that each changed. */
export async function atomicWrite(build: (handle: Db) => readonly Statement[]): Promise<number[]> {
  const { batch } = db;
  if (!batch) throw new Error('atomicWrite requires a D1-backed `db` (no `.batch` on the active handle).');
  const statements = build(db);
  return statements.length > 0 ? (await batch(statements)).map(changedRows) : [];
}

/** The number of rows that a statement changed. The local driver reports it on the result, D1 inside `meta`. */
export function changedRows(result: unknown): number {
  const { changes, meta } = result as { changes?: number; meta?: { changes?: number } };
  return changes ?? meta?.changes ?? 0;
}

/** Runs a non-critical write without fsync. It survives a process crash, but may be lost in a power cut. */
export async function writeUnflushed(statement: Runnable): Promise<void> {
  const { runUnflushed } = db;
  await (runUnflushed ? runUnflushed(statement) : statement.run());
}
