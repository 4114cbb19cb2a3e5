import type { ReactNode } from 'react';
import type { ComponentType, LocalizedNodeOf } from '#platform/dsl/components/catalog.ts';
import type { ComponentNode, UNKNOWN_COMPONENT_TYPE, UnknownNode } from '#platform/dsl/components/node.ts';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { ActionOrigin } from '#platform/runtime/actions/action-deps.ts';

/** Every catalog type, plus the placeholder for types that this host doesn't support. */
export type RenderedType = ComponentType | typeof UNKNOWN_COMPONENT_TYPE;

/** The props of a component type's renderer: `ComponentRendererProps<'Button'>`. */
export interface ComponentRendererProps<Type extends RenderedType> extends RendererTools {
  /** The node, with its own texts localized. */
  readonly node: Type extends ComponentType ? LocalizedNodeOf<Type> : UnknownNode;
}

export interface RendererTools {
  /**
   * The context for the expressions in the node's props. The node is re-rendered only for what those read, so `state`
   * holds only the keys that they name: read anything else with `useBinding`, `useUiState` or `useRuntimeStore`.
   */
  readonly evalCtx: EvalContext;
  readonly dispatch: ActionDispatch;
  /** Renders a child node, by default in this node's context. Children must always be rendered through it. */
  readonly renderChild: (node: ComponentNode, evalCtx?: EvalContext) => ReactNode;
  /** Resolves the `{{ }}` segments of a text. Returns '' for undefined. */
  readonly interpolate: (text: string | undefined) => string;
}

/**
 * Runs actions against the session's newest data, with `this` and `$` from the given context or else the node's.
 * Settles when the whole chain has ended. A rejection has already been reported, so callers may ignore it.
 */
export type ActionDispatch = (
  actions: ActionList | undefined,
  evalCtx?: EvalContext,
  options?: ActionOptions,
) => Promise<void>;

export interface ActionOptions {
  /** Defaults to "user". */
  readonly origin?: ActionOrigin;
}
