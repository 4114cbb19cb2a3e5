import { drizzle } from 'drizzle-orm/d1';
import type { Db } from './db.ts';
import * as schema from './schema.ts';
import { wrapD1WithRetry } from './transient.ts';

/** What a cloud database binding offers. */
export interface D1Binding {
  prepare(query: string): D1Statement;
  batch(statements: D1Statement[]): Promise<unknown[]>;
  exec(query: string): Promise<unknown>;
}

export interface D1Statement {
  bind(...values: unknown[]): D1Statement;
  run(): Promise<unknown>;
  all(): Promise<unknown>;
  raw(): Promise<unknown>;
  first(): Promise<unknown>;
}

/** A handle over a cloud database, whose passing failures callers don't see. */
export const createD1Db = (binding: D1Binding): Db => drizzle(wrapD1WithRetry(binding), { schema }) as unknown as Db;
