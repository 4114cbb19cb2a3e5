import type { z } from 'zod';

/** The fields that every component node may carry besides the props of its type. */
export interface BaseNode {
  type: string;
  id?: string | undefined;
  /** A bare expression: the node and all below it are rendered only while it is truthy. */
  showIf?: string | undefined;
  /** The revision of its type that the node needs. Absent means 1. */
  version?: number | undefined;
}

/**
 * Any node in a child list. Declared rather than inferred: a type that recursed through all component types would be
 * too much for the compiler. `NodeOf` gives the exact props of one type.
 */
export interface ComponentNode extends BaseNode {
  [prop: string]: unknown;
}

export const UNKNOWN_COMPONENT_TYPE = '__unknown';

/** Placeholder for a node that this host can't render. Only the tolerant loader creates one. */
export type UnknownNode = ComponentNode & {
  type: typeof UNKNOWN_COMPONENT_TYPE;
  originalType: string;
  /** Whether the type is unknown, or its props failed validation. */
  reason: 'type' | 'props';
  children?: ComponentNode[] | undefined;
};

export type ComponentCategory =
  'layout' | 'display' | 'data' | 'status' | 'input' | 'container' | 'action' | 'ai' | 'behavior';

/** One row of the catalog: everything that the system knows about a component type. */
export interface ComponentDef<Type extends string = string> {
  readonly type: Type;
  readonly category: ComponentCategory;
  readonly schema: z.ZodObject;
  /** The newest revision of the type that this host renders. */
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
