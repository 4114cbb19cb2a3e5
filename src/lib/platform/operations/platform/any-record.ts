import { z } from 'zod';
import { isPlainRecord } from '#base/records.ts';

/**
 * Any plain object, passed through unchanged. `z.record` would copy it and drop a `__proto__` key, so a filter on only
 * that field would match every row.
 */
export const AnyRecord = z.custom<Record<string, unknown>>(isPlainRecord, 'expected an object');
