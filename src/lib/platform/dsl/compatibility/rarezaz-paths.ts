// The paths of a desktop declaration, such as `window.titleBar` and, for an enum value, `window.titleBar.inset`.

import type { z } from 'zod';
import { once } from '#base/once.ts';
import { isPlainRecord } from '#base/records.ts';
import { AppRarezazSchema } from '../document/rarezaz.ts';
import { defOf, innerSchemas } from '../loading/schema-inspection.ts';

export interface RarezazSchemaPaths {
  readonly fields: readonly string[];
  /** The enum fields. */
  readonly enumFields: readonly string[];
  /** All fields, plus each enum value as a path below its field. */
  readonly all: readonly string[];
}

const MAX_DEPTH = 3;

/** The schemas that describe the same value: a wrapper's inner schema, a union's options. */
const unwrap = (schema: z.core.$ZodType) =>
  innerSchemas(schema).flatMap(([inner, step]) => (step === undefined ? [inner] : []));

function enumValuesOf(schema: z.core.$ZodType): string[] {
  const def = defOf(schema);
  if (def.type === 'enum') return Object.values(def.entries).map(String);
  if (def.type === 'literal') return def.values.filter(value => typeof value === 'string');
  return unwrap(schema).flatMap(enumValuesOf);
}

function fieldsOf(schema: z.core.$ZodType): [string, z.core.$ZodType][] {
  const def = defOf(schema);
  return def.type === 'object' ? Object.entries(def.shape) : unwrap(schema).flatMap(fieldsOf);
}

/** All paths that this host's schema of the declaration knows. */
export const rarezazSchemaPaths = once((): RarezazSchemaPaths => {
  const fields: string[] = [];
  const enumFields: string[] = [];
  const valuePaths: string[] = [];
  const collect = (schema: z.core.$ZodType, prefix: string) => {
    for (const [name, field] of fieldsOf(schema)) {
      const path = prefix + name;
      fields.push(path);
      const enumValues = enumValuesOf(field);
      if (enumValues.length > 0) enumFields.push(path);
      else collect(field, `${path}.`);
      valuePaths.push(...enumValues.map(value => `${path}.${value}`));
    }
  };
  collect(AppRarezazSchema, '');
  return { fields: fields.sort(), enumFields: enumFields.sort(), all: [...fields, ...valuePaths].sort() };
});

/** The paths that an unvalidated declaration uses, including fields unknown to this host. */
export function rarezazRequirementPaths(declaration: unknown): string[] {
  const { enumFields } = rarezazSchemaPaths();
  const paths = new Set<string>();
  const collect = (value: unknown, prefix: string, depth: number) => {
    if (!isPlainRecord(value) || depth > MAX_DEPTH) return;
    for (const [name, field] of Object.entries(value)) {
      const path = prefix + name;
      paths.add(path);
      if (typeof field !== 'string') collect(field, `${path}.`, depth + 1);
      else if (enumFields.includes(path) && /^[a-z][a-z0-9-]*$/.test(field)) paths.add(`${path}.${field}`);
    }
  };
  collect(declaration, '', 0);
  return [...paths].sort();
}
