import type { ReactNode } from 'react';
import type { ComponentType, LocalizedNodeOf } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode, UNKNOWN_COMPONENT_TYPE, UnknownNode } from '#platform/dsl/components/node.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';

/** What has a renderer: every type of the catalog, and the placeholder for what this host cannot draw. */
export type RenderedType = ComponentType | typeof UNKNOWN_COMPONENT_TYPE;

/** What the renderer of a component type gets: `ComponentRendererProps<'Button'>`. */
export interface ComponentRendererProps<Type extends RenderedType> extends RendererTools {
  /** The node with its own texts in the language of the app. */
  readonly node: Type extends ComponentType ? LocalizedNodeOf<Type> : UnknownNode;
}

export interface RendererTools {
  /** What the node's expressions read. A new one whenever any of that has changed. */
  readonly evalCtx: EvalContext;
  readonly dispatch: ActionDispatch;
  /** Draws a child, in this node's context unless another is given. The only way to draw one. */
  readonly renderChild: (node: ComponentNode, evalCtx?: EvalContext) => ReactNode;
  /** The text with its `{{ }}` segments resolved; empty for none. */
  readonly interpolate: (text: string | undefined) => string;
}

/**
 * Runs actions in the node's context unless another is given, and settles when the whole chain has ended. A failure is
 * already reported then: only callers that do something else after one have to look at it.
 */
export type ActionDispatch = (
  actions: ActionList | undefined,
  evalCtx?: EvalContext,
  options?: ActionOptions,
) => Promise<void>;

export interface ActionOptions {
  /** "mount" for what no person asked for. Absent means "user". */
  readonly origin?: 'user' | 'mount';
}
