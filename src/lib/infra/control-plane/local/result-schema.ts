// The subset of JSON Schema used to validate operation results. Other keywords are ignored.
import { isPlainRecord, recordOf } from '#base/records.ts';

export type SchemaCheck =
  { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly error: string };

/** The first validation error in a value. */
interface Violation {
  readonly path: readonly (string | number)[];
  readonly message: string;
}
type Validator = (value: unknown) => Violation | undefined;

/**
 * Stops at the first violation and returns the value itself on success. If `n` must be a number,
 * `{ items: [{ n: 1 }, { n: 'x' }] }` gives `items.1.n: expected number`; an empty path means the
 * value as a whole is wrong and prints as `<root>`.
 */
export function validateAgainstSchema(schema: unknown, value: unknown): SchemaCheck {
  const violation = jsonSchemaToValidator(schema)(value);
  return violation
    ? { ok: false, error: `${violation.path.join('.') || '<root>'}: ${violation.message}` }
    : { ok: true, value };
}

/**
 * Builds the checks for the whole schema up front, recursing through `TYPES`. A schema that isn't
 * a record, or whose `type` is absent or not in the map, accepts every value.
 */
export function jsonSchemaToValidator(schema: unknown): Validator {
  const make = isPlainRecord(schema) && typeof schema.type === 'string' ? TYPES.get(schema.type) : undefined;
  return make ? make(schema as Record<string, unknown>) : () => undefined;
}

const expected = (what: string): Violation => ({ path: [], message: `expected ${what}` });
/**
 * Each level prepends its own key as the violation travels outwards: `[]` becomes `['n']`, then
 * `[1, 'n']`, then `['items', 1, 'n']`.
 */
const atKey = (key: string | number, violation: Violation | undefined): Violation | undefined =>
  violation && { ...violation, path: [key, ...violation.path] };

const simple =
  (type: 'string' | 'number' | 'boolean'): Validator =>
  value => {
    const found = typeof value;
    return found === type ? undefined : expected(type);
  };

const TYPES = new Map<string, (schema: Readonly<Record<string, unknown>>) => Validator>([
  [
    'string',
    ({ enum: texts }) => {
      // An enum counts only if it is a non-empty list of strings; otherwise any string passes.
      if (!Array.isArray(texts) || texts.length === 0 || texts.some(text => typeof text !== 'string')) {
        return simple('string');
      }
      const allowed = new Set<unknown>(texts);
      return value => (allowed.has(value) ? undefined : expected(`one of ${texts.join(', ')}`));
    },
  ],
  ['number', () => simple('number')],
  ['integer', () => simple('number')],
  ['boolean', () => simple('boolean')],
  [
    'array',
    ({ items }) => {
      const check = jsonSchemaToValidator(items);
      return list => {
        if (!Array.isArray(list)) return expected('array');
        for (const [index, item] of list.entries()) {
          const violation = atKey(index, check(item));
          if (violation) return violation;
        }
        return undefined;
      };
    },
  ],
  [
    'object',
    ({ properties, required }) => {
      const checks = new Map(
        Object.entries(recordOf(properties)).map(([name, schema]) => [name, jsonSchemaToValidator(schema)]),
      );
      const needed = [...new Set(Array.isArray(required) ? required : [])];
      return record => {
        if (typeof record !== 'object' || record === null || Array.isArray(record)) return expected('object');
        // Loop over the data, because a schema can have far more fields.
        for (const [name, field] of Object.entries(record)) {
          // Fields that the schema doesn't list have no check and are accepted.
          const violation = atKey(name, checks.get(name)?.(field));
          if (violation) return violation;
        }
        // Reached only when all present fields are valid, so a wrong type is reported before a
        // missing field. Presence is what counts here, not the field's value.
        const missing = needed.find(name => !Object.hasOwn(record, name));
        return missing === undefined ? undefined : { path: [missing], message: 'is required' };
      };
    },
  ],
]);
