// The entry point of an app's data process. Its arguments are the database and the folder of the stored files.
import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { installLocalDb } from '#infra/db/db.ts';
import { BUSY_TIMEOUT_MS, createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { innermostCause, isExpectedError } from '#infra/errors.ts';
import { escapeLog } from '#infra/escaped-log.ts';
import { DiskReserve } from '#infra/storage/disk-reserve.ts';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { installLocalObjectStore } from '#infra/storage/object-store.ts';
import { previewValue } from '#modules/apps/logs/session-logs.ts';
import {
  partsOf,
  ReceivedParts,
  type TaskFailure,
  type TaskPart,
  type TaskReply,
  type TaskRequest,
} from './app-processes.ts';
import { TASKS } from './tasks.ts';

/** The host's own checkpoints write back what is less. */
const MAX_LOG_BYTES = 5_000_000;
const IDLE_MS = 1000;

escapeLog();
endWithHost();
const [database = '', files = ''] = process.argv.slice(2);
const local = createLocalSqliteDb(database, { inDataProcess: true });
installLocalDb(local);
installLocalObjectStore(new FsObjectStore(files, { isFirst: false }));

/**
 * A long statement would keep the next host from writing. This watchdog shell notices that the host has ended, because
 * its stdin closes. The host doesn't start it itself: that takes a large process up to 100 ms. Windows needs none.
 */
function endWithHost(): void {
  if (process.platform === 'win32') return;
  const watcher = spawn('/bin/sh', ['-c', `read -r line; kill -9 ${process.pid}`], {
    env: {},
    stdio: ['inherit', 'ignore', 'ignore'],
  });
  // The watchdog is best effort.
  watcher.on('error', () => {}).unref();
}

const received = new ReceivedParts();

async function answer({ task, args, isWrite }: TaskRequest): Promise<TaskReply> {
  // A write that is stopped before its reply counts as failed. So the log is written back after that.
  local.sqlite.exec(`PRAGMA wal_autocheckpoint = ${isWrite ? 0 : 1000}`);
  try {
    const bytes = received.take();
    const values: unknown[] = args.map(arg => (arg === null ? bytes : JSON.parse(arg)));
    const result: unknown = await Reflect.apply(TASKS[task], undefined, values);
    for (const part of partsOf(Buffer.from(JSON.stringify(result) ?? 'null'))) process.send?.(part);
    return { preview: previewValue(result) };
  } catch (error) {
    // The log may fill the disk. What earlier changes left there must still go into the database, which may grow.
    // If the reserve is too small for that, it stays, because a removal needs it.
    const reserve = new DiskReserve(dirname(database));
    if (!tryToTruncateLog() && unwrittenBytes() < reserve.size) await reserve.lendTo(async () => tryToTruncateLog());
    return { failure: describe(error) };
  }
}

function describe(error: unknown): TaskFailure {
  const isExpected = isExpectedError(error);
  const { message, code, errcode, details } = (isExpected ? error : innermostCause(error)) as TaskFailure;
  return { isExpected, message, code, errcode, details };
}

/** SQLite's log keeps the size of the largest change, also of one that failed. Returns false on a full disk. */
function tryToTruncateLog(): boolean {
  const size = statSync(`${database}-wal`, { throwIfNoEntry: false })?.size ?? 0;
  if (size < MAX_LOG_BYTES) return true;
  try {
    // The first does most of the work, while others can write. The second would keep them from it while it waits for
    // readers, so it doesn't wait: an idle process tries again.
    local.sqlite.exec('PRAGMA wal_checkpoint(PASSIVE); PRAGMA busy_timeout = 0; PRAGMA wal_checkpoint(TRUNCATE)');
    return true;
  } catch {
    return false;
  } finally {
    local.sqlite.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS}`);
  }
}

/** By how much the log's content makes the database file grow. */
function unwrittenBytes(): number {
  const pages = local.sqlite.prepare('SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size');
  return Number(pages.get()?.bytes) - statSync(database).size;
}

let idleTimer: NodeJS.Timeout | undefined;

process.on('message', async (message: TaskRequest | TaskPart) => {
  if ('part' in message) return received.add(message);
  clearTimeout(idleTimer);
  process.send?.(await answer(message), () => {
    // Only after writes: otherwise, one app's reads would wait while they write back another's large change.
    if (message.isWrite) tryToTruncateLog();
    // A reader may have been in the way. What stays in the log, the host's own thread would have to write back.
    idleTimer = setTimeout(tryToTruncateLog, IDLE_MS);
  });
});
