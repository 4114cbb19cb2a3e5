import { z } from 'zod';
import { BareExpression } from '#platform/dsl/primitives/strings.ts';
import { type ComponentNode, UNKNOWN_COMPONENT_TYPE, type UnknownNode } from '../node.ts';

const Base = {
  id: z.string().optional(),
  showIf: BareExpression.optional(),
  version: z.int().min(1).optional(),
};

/** The schema of one component type. All of them start with the same fields. */
export function component<const Type extends string, const Props extends z.core.$ZodLooseShape>(
  type: Type,
  props: Props,
) {
  return z.object({ type: z.literal(type), ...Base, ...props });
}

let catalogSchemas: readonly z.ZodObject[] = [];

/**
 * Closes the recursion: schemas hold children, and a child is any of the schemas. Only the catalog may import this
 * folder (`scripts/layers.js`), so nobody gets hold of a schema before this call.
 */
export function defineNodeUnion(schemas: readonly z.ZodObject[]): z.ZodType<ComponentNode> {
  catalogSchemas = schemas;
  return AnyNode;
}

export const AnyNode: z.ZodType<ComponentNode> = z.lazy(() => {
  const members = [UnknownNodeSchema, ...catalogSchemas] as const;
  return z.discriminatedUnion('type', members) as z.ZodType<ComponentNode>;
});

export const Children = z.array(AnyNode);

const UnknownNodeSchema = z.object({
  type: z.literal(UNKNOWN_COMPONENT_TYPE),
  originalType: z.string(),
  reason: z.enum(['type', 'props']),
  children: Children.optional(),
  ...Base,
}) satisfies z.ZodType<UnknownNode>;
