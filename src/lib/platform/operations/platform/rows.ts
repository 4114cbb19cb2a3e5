import { z } from 'zod';
import { isPlainRecord } from '#platform/dsl/records.ts';

/** A row of an app's data, passed on as it is: a record schema would copy each one and lose a field named `__proto__`. */
export const AnyRow = z.custom<Record<string, unknown>>(isPlainRecord, 'expected an object');
