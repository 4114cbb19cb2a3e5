// The entry point of a thread that runs the queries of one app's large collections, in order.
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import type { SerializedList } from '#base/serialized-list.ts';
import { BUSY_TIMEOUT_MS } from '#infra/db/write-turns.ts';
import { ExpectedError, isExpectedError } from '#infra/errors.ts';
import { type StoredRow, toRecord } from './stored-row.ts';

export interface ThreadRequest {
  readonly sql: string;
  readonly params: readonly unknown[];
  readonly result: keyof ThreadResults;
  /** The fields of the records, or none for all. */
  readonly select: readonly string[];
}

export interface ThreadReply {
  readonly value?: unknown;
  /** `expectedCode` is set for an `ExpectedError`. */
  readonly error?: { readonly message: string; readonly errcode: unknown; readonly expectedCode?: string | undefined };
}

/** The kinds of results. */
export interface ThreadResults {
  readonly rows: readonly unknown[];
  /** The number of changed rows. */
  readonly changes: number;
  readonly records: Pick<SerializedList, 'json' | 'length' | 'head'>;
}

type Read<Result> = (statement: StatementSync, params: SQLInputValue[], select: readonly string[]) => Result;

const RESULTS: { readonly [Name in keyof ThreadResults]: Read<ThreadResults[Name]> } = {
  rows: (statement, params) => JSON.parse(listOf(serialize(statement.iterate(...params)))),
  changes: (statement, params) => Number(statement.run(...params).changes),
  records(statement, params, select) {
    const rows = statement.iterate(...params) as Iterable<unknown> as Iterable<StoredRow>;
    const texts = serialize(Iterator.from(rows).map(row => toRecord(row, select)));
    const json = new TextEncoder().encode(listOf(texts));
    return { json, length: texts.length, head: JSON.parse(listOf(texts.slice(0, 3))) };
  },
};

const listOf = (texts: readonly string[]) => `[${texts.join()}]`;

/** The host and the page each hold the whole result in memory. */
const MAX_RESULT_LENGTH = 64 * 1024 * 1024;

/** Takes the rows one by one, so that a result that is too long is refused before it fills the memory. */
function serialize(rows: Iterable<unknown>): string[] {
  const texts: string[] = [];
  let length = 0;
  for (const row of rows) {
    const text = JSON.stringify(row);
    length += text.length;
    if (length > MAX_RESULT_LENGTH) {
      const message =
        'This is too much data to load at once. Ask for fewer rows or fields, or count and total them with platform.db.aggregate.';
      throw new ExpectedError(message, 'too_much_data');
    }
    texts.push(text);
  }
  return texts;
}

const sqlite = new DatabaseSync(workerData, { timeout: BUSY_TIMEOUT_MS });
sqlite.exec('PRAGMA synchronous = FULL');

function answer({ sql, params, result, select }: ThreadRequest): ThreadReply {
  try {
    return { value: RESULTS[result](sqlite.prepare(sql), params as SQLInputValue[], select) };
  } catch (error) {
    const { message, errcode, code } = error as Error & { errcode?: unknown; code?: string };
    return { error: { message, errcode, expectedCode: isExpectedError(error) ? code : undefined } };
  }
}

parentPort?.on('message', request => parentPort?.postMessage(answer(request)));
