/*
 * Opens the SQLite database of a data directory, prepares its schema, then publishes it with a
 * file-backed object store, the app processes and a control plane through process-wide install
 * calls. Installing starts only after preparation succeeds, so a schema error leaves whatever was
 * installed before in place. The returned handle exposes the same instances, and its `close`
 * withdraws them in reverse order before closing the database.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { installLocalDb } from '#infra/db/db.ts';
import { clearOldSessionLogs, ensureLocalPlatformSchema } from '#infra/db/local-schema.ts';
import { createLocalSqliteDb, type LocalDb } from '#infra/db/local-sqlite.ts';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { installLocalObjectStore } from '#infra/storage/object-store.ts';
import type { ObjectStore } from '#infra/storage/stored-object.ts';
import { AppProcesses, installAppProcesses } from '#platform/operations/app-data/app-processes.ts';
import { installLocalControlPlane } from '../control-plane.ts';
import { LocalControlPlane, type LocalControlPlaneOptions } from './local-control-plane.ts';

/** The process-wide database, object store and control plane of one installation. */
export interface LocalRuntime {
  readonly dataDir: string;
  readonly db: LocalDb;
  readonly objectStore: ObjectStore;
  readonly controlPlane: LocalControlPlane;
  /** Doesn't close the executor: its owner must do that first. */
  close(): void;
}

export interface LocalRuntimeOptions extends LocalControlPlaneOptions {
  readonly dataDir: string;
  /**
   * Affects the database only: `dataDir` is still created and the object store still uses its
   * `files` folder. App processes work from the database's file path, so none are installed in
   * this mode.
   */
  readonly inMemory?: boolean | undefined;
}

export async function installLocalRuntime({
  dataDir,
  inMemory = false,
  ...options
}: LocalRuntimeOptions): Promise<LocalRuntime> {
  await mkdir(dataDir, { recursive: true, mode: 0o700 });
  const file = join(dataDir, 'data.db');
  const db = createLocalSqliteDb(inMemory ? ':memory:' : file);
  try {
    ensureLocalPlatformSchema(db);
    clearOldSessionLogs(db);
  } catch (error) {
    // On failure the caller gets no runtime to close, so the connection is released here.
    db.close();
    throw error;
  }
  const files = join(dataDir, 'files');
  const objectStore = new FsObjectStore(files);
  const controlPlane = new LocalControlPlane(options);

  installLocalDb(db);
  installLocalObjectStore(objectStore);
  installAppProcesses(inMemory ? undefined : new AppProcesses(file, files));
  installLocalControlPlane(controlPlane);
  return {
    dataDir,
    db,
    objectStore,
    controlPlane,
    close() {
      installLocalControlPlane(null);
      installAppProcesses(undefined);
      installLocalObjectStore(undefined);
      installLocalDb(undefined);
      db.close();
    },
  };
}
