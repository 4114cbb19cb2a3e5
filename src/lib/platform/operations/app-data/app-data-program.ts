// The entry point of an app's data process. Its arguments are the database and the folder of the stored files.
import { statSync } from 'node:fs';
import { installLocalDb } from '#infra/db/db.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { innermostCause, isExpectedError } from '#infra/errors.ts';
import { FsObjectStore } from '#infra/storage/fs-object-store.ts';
import { installLocalObjectStore } from '#infra/storage/object-store.ts';
import { previewValue } from '#modules/apps/logs/session-logs.ts';
import type { TaskFailure, TaskReply, TaskRequest } from './app-processes.ts';
import { TASKS } from './tasks.ts';

const MAX_LOG_BYTES = 8_000_000;

const [database = '', files = ''] = process.argv.slice(2);
const local = createLocalSqliteDb(database, { isForMuchData: true });
installLocalDb(local);
installLocalObjectStore(new FsObjectStore(files, { isFirst: false }));

async function answer({ id, task, args }: TaskRequest): Promise<TaskReply> {
  try {
    const result: unknown = await Reflect.apply(TASKS[task], undefined, JSON.parse(args));
    return { id, json: Buffer.from(JSON.stringify(result) ?? 'null'), preview: previewValue(result) };
  } catch (error) {
    return { id, failure: describe(error) };
  } finally {
    truncateLog();
  }
}

function describe(error: unknown): TaskFailure {
  const isExpected = isExpectedError(error);
  const { message, code, errcode, details } = (isExpected ? error : innermostCause(error)) as TaskFailure;
  return { isExpected, message, code, errcode, details };
}

/** SQLite's log keeps the size of the largest change, also of one that failed. */
function truncateLog(): void {
  const size = statSync(`${database}-wal`, { throwIfNoEntry: false })?.size ?? 0;
  if (size < MAX_LOG_BYTES) return;
  // The first does the work, while others can write.
  local.sqlite.exec('PRAGMA wal_checkpoint(PASSIVE); PRAGMA wal_checkpoint(TRUNCATE)');
}

process.on('message', async (request: TaskRequest) => process.send?.(await answer(request)));
