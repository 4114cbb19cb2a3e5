import { z } from 'zod';
import { isPlainRecord } from '#base/records.ts';

/**
 * A record of any fields, passed on as it is. The usual schema would copy it and lose a field named `__proto__`: a filter
 * by that alone would then match every row.
 */
export const AnyRecord = z.custom<Record<string, unknown>>(isPlainRecord, 'expected an object');
