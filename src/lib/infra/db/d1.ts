import { drizzle } from 'drizzle-orm/d1';
import type { D1Binding } from './d1-binding.ts';
import type { Db } from './handle.ts';
import * as schema from './schema.ts';
import { wrapD1WithRetry } from './transient.ts';

/** A handle for a D1 database that retries transient errors. */
export const createD1Db = (binding: D1Binding): Db => drizzle(wrapD1WithRetry(binding), { schema }) as unknown as Db;
