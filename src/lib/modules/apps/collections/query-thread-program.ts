// The entry point of a thread that runs the queries of one app's large collections, in order.
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { parentPort, workerData } from 'node:worker_threads';
import type { SerializedList } from '#base/serialized-list.ts';
import { BUSY_TIMEOUT_MS } from '#infra/db/write-turns.ts';
import { type StoredRow, toRecord } from './stored-row.ts';

export interface ThreadRequest {
  readonly id: number;
  readonly sql: string;
  readonly params: readonly unknown[];
  readonly result: keyof ThreadResults;
  /** The fields of the records, or none for all. */
  readonly select: readonly string[];
}

export interface ThreadReply {
  readonly id: number;
  readonly value?: unknown;
  readonly error?: { readonly message: string; readonly errcode: unknown };
}

/** What a query can be answered with. */
export interface ThreadResults {
  readonly rows: readonly unknown[];
  /** The number of changed rows. */
  readonly changes: number;
  readonly records: Pick<SerializedList, 'json' | 'length' | 'head'>;
}

type Read<Result> = (statement: StatementSync, params: SQLInputValue[], select: readonly string[]) => Result;

const RESULTS: { readonly [Name in keyof ThreadResults]: Read<ThreadResults[Name]> } = {
  rows: (statement, params) => statement.all(...params),
  changes: (statement, params) => Number(statement.run(...params).changes),
  records(statement, params, select) {
    const rows = statement.all(...params) as unknown as StoredRow[];
    const records = rows.map(row => toRecord(row, select));
    const json = new TextEncoder().encode(JSON.stringify(records));
    return { json, length: records.length, head: records.slice(0, 3) };
  },
};

const sqlite = new DatabaseSync(workerData, { timeout: BUSY_TIMEOUT_MS });
sqlite.exec('PRAGMA synchronous = FULL');

function answer({ id, sql, params, result, select }: ThreadRequest): ThreadReply {
  try {
    return { id, value: RESULTS[result](sqlite.prepare(sql), params as SQLInputValue[], select) };
  } catch (error) {
    const { message, errcode } = error as Error & { errcode?: unknown };
    return { id, error: { message, errcode } };
  }
}

parentPort?.on('message', request => parentPort?.postMessage(answer(request)));
