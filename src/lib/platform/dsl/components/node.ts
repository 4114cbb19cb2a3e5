import { z } from 'zod';

/** The fields that every component node may carry besides the props of its type. */
export interface BaseNode {
  type: string;
  id?: string | undefined;
  /** A bare expression: the node and all below it are drawn only while it is truthy. */
  showIf?: string | undefined;
  /** The revision of its type that the node needs. Absent means 1. */
  version?: number | undefined;
}

/**
 * Any node, as child lists hold it. Declared, not inferred: a type that followed every child list through all
 * component types would defeat the compiler. `NodeOf` of the catalog gives the exact props of one type.
 */
export interface ComponentNode extends BaseNode {
  [prop: string]: unknown;
}

export const UNKNOWN_COMPONENT_TYPE = '__unknown';

const Base = {
  id: z.string().optional(),
  showIf: z.string().optional(),
  version: z.int().min(1).optional(),
};

/** The schema of one component type. All of them start with the same fields. */
export function component<const Type extends string, const Props extends z.core.$ZodLooseShape>(
  type: Type,
  props: Props,
) {
  return z.object({ type: z.literal(type), ...Base, ...props });
}

let catalogSchemas: readonly z.ZodObject[] | undefined;

/** Called by the catalog, which stands above the schemas that refer back to the union of them all. */
export function defineNodeUnion(schemas: readonly z.ZodObject[]): void {
  catalogSchemas = schemas;
}

/**
 * Validates any node. Every child list uses this very object: the places where a component holds children are found
 * by comparing schemas with it.
 */
export const ComponentSchema: z.ZodType<ComponentNode> = z.lazy(() => {
  if (!catalogSchemas) throw new Error('Import components/catalog.ts before validating component nodes');
  const members = [UnknownNodeSchema, ...catalogSchemas] as const;
  return z.discriminatedUnion('type', members, { error: 'Unknown component type' }) as z.ZodType<ComponentNode>;
});

export const Children = z.array(ComponentSchema);

/** Stands where the host met a node that it cannot draw. Only the tolerant loader makes one. */
export const UnknownNodeSchema = z.object({
  type: z.literal(UNKNOWN_COMPONENT_TYPE),
  originalType: z.string(),
  /** Whether the host doesn't know the type, or the type's props failed validation. */
  reason: z.enum(['type', 'props']),
  children: Children.optional(),
  ...Base,
});
export type UnknownNode = z.output<typeof UnknownNodeSchema>;

export type ComponentCategory =
  'layout' | 'display' | 'data' | 'status' | 'input' | 'container' | 'action' | 'ai' | 'behavior';

/** One row of the catalog: everything that the system knows about a component type. */
export interface ComponentDef<Type extends string = string> {
  readonly type: Type;
  readonly category: ComponentCategory;
  readonly schema: z.ZodObject;
  /** The newest revision of the type that this host draws. */
  readonly currentVersion: number;
  readonly status: 'active';
  /** Tells the Builder's model what the type is for. */
  readonly summary: string;
  /** Absent means every target. */
  readonly targets?: readonly ('web' | 'rarezaz')[];
  /** The first host version that knows the type. Types of host 1.0.0 have none. */
  readonly since?: string;
  /** A Page places such a child without the wrapper that it gives its other children. */
  readonly pageUnwrapped?: boolean;
  /** A Page with such a child gives up its content column and fills its frame. */
  readonly pageFullBleed?: boolean;
  /** One node of the type as compact JSON. */
  readonly example?: string;
}
