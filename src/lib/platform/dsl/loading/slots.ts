// Where component types hold child nodes and actions. Derived from their schemas, so a new type needs no change here.

import type { z } from 'zod';
import { once } from '#base/once.ts';
import { COMPONENT_CATALOG, ComponentSchema } from '../components/catalog.ts';
import { AppSpecSchema } from '../document/app-spec.ts';
import { Action } from '../primitives/actions.ts';
import { innerSchemas } from './schema-inspection.ts';

/** A path into a record: a field name, "*" for each array item, "**" for each value of a map. */
export type SlotPath = readonly string[];

export interface SchemaSlots {
  readonly components: SlotPath[];
  readonly actions: SlotPath[];
}

const MAX_DEPTH = 12;

/** Collects the slots below a schema, recognized by identity with the shared node and action schemas. */
export function collectSlots(schema: z.core.$ZodType, path: SlotPath, slots: SchemaSlots, depth = 0): void {
  if (depth > MAX_DEPTH) return;
  if (schema === ComponentSchema) slots.components.push(path);
  else if (schema === Action) slots.actions.push(path);
  else {
    for (const [inner, step] of innerSchemas(schema)) {
      collectSlots(inner, step === undefined ? path : [...path, step], slots, depth + 1);
    }
  }
}

function slotsBelow(schema: z.core.$ZodType, path: SlotPath = []): SchemaSlots {
  const slots: SchemaSlots = { components: [], actions: [] };
  collectSlots(schema, path, slots);
  return slots;
}

const slotsByType = once(
  () => new Map<string, SchemaSlots>(COMPONENT_CATALOG.map(def => [def.type, slotsBelow(def.schema)])),
);

/** The slots of a catalog type; undefined for any other type. */
export const slotsFor = (type: string): SchemaSlots | undefined => slotsByType().get(type);

/** The places of actions outside the pages. Menu items are not among them: their schema is recursive. */
export const envelopeActionSlots = once((): readonly SlotPath[] =>
  Object.entries(AppSpecSchema.fields)
    .filter(([name]) => name !== 'pages')
    .flatMap(([name, field]) => slotsBelow(field, [name]).actions),
);

/** The kinds that the union of actions knows, the placeholder's included. */
export function actionKindsOfUnion(): Set<string> {
  return new Set(Action.options.map(kind => kind.shape.type.value));
}

const KNOWN_TYPES: ReadonlySet<string> = new Set(COMPONENT_CATALOG.map(def => def.type));
const KNOWN_ACTION_KINDS: ReadonlySet<string> = actionKindsOfUnion();

/** Whether the catalog has the type. The placeholder "__unknown" is not in it. */
export const isKnownComponentType = (type: string) => KNOWN_TYPES.has(type);
export const isKnownActionKind = (kind: string) => KNOWN_ACTION_KINDS.has(kind);
