import { memo, type ReactNode, useMemo } from 'react';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';
import { useEvalContext, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { useAppLocale } from '../context/app-locale.ts';
import type { RendererTools } from '../context/component-props.ts';
import { PageScopeContext, usePageScope } from '../context/page-scope.ts';
import { dispatchIn, type RunActions, useRunActions } from '../context/use-action-dispatch.ts';
import { findRenderer } from './component-registry.ts';
import { LoadError } from './load-error.tsx';
import { localizeNodeProps } from './localize-node.ts';
import { NodeProbe } from './node-probe.tsx';
import { dataNeeds, loadErrorIn, narrowContext, rendersTheSame } from './node-reads.ts';

export interface PageRootRendererProps {
  readonly node: ComponentNode;
  /** The page's key in the app's document. */
  readonly pageKey?: string | undefined;
}

/** Renders a page against the session's current data. */
export function PageRootRenderer({ node, pageKey }: PageRootRendererProps): ReactNode {
  const evalCtx = useEvalContext();
  const { locale, defaultLocale } = useAppLocale();
  const tagged = useRuntime().mode === 'builder-preview';
  const runActions = useRunActions();
  const scope = useMemo(
    () => ({ pageKey, locale, defaultLocale, tagged, runActions }),
    [pageKey, locale, defaultLocale, tagged, runActions],
  );
  return (
    <PageScopeContext value={scope}>
      <NodeRenderer node={node} evalCtx={evalCtx} />
    </PageScopeContext>
  );
}

interface NodeRendererProps {
  readonly node: ComponentNode;
  readonly evalCtx: EvalContext;
}

/** Renders one node with the renderer of its type, unless `showIf` hides it or its data could not be loaded. */
const NodeRenderer = memo(function NodeRenderer({ node, evalCtx }: NodeRendererProps): ReactNode {
  const { locale, defaultLocale, tagged, runActions } = usePageScope();
  const localized = useMemo(() => localizeNodeProps(node, locale, defaultLocale), [node, locale, defaultLocale]);
  const { toDecide, toShow } = dataNeeds(node);
  const undecided = loadErrorIn(toDecide, evalCtx);
  if (undecided === undefined && node.showIf && !isShown(node.showIf, evalCtx)) return null;
  const loadError = undecided ?? loadErrorIn(toShow, evalCtx);
  if (loadError !== undefined) return <LoadError reason={loadError} />;
  const Renderer = findRenderer(node.type);
  if (!Renderer) return <span className="text-destructive text-sm">Unknown component: {node.type}</span>;
  const element = <Renderer node={localized} {...toolsIn(narrowContext(node, evalCtx), runActions)} />;
  if (!tagged || !node.id) return element;
  return (
    <>
      <NodeProbe id={node.id} type={node.type} />
      {element}
    </>
  );
}, canSkip);

/**
 * False also while a collection that `showIf` has read is loading, since expressions take it for empty until then.
 * Queries have no value until then, which loading notes test.
 */
function isShown(showIf: string, evalCtx: EvalContext): boolean {
  const { collection } = evalCtx;
  if (!(collection instanceof AccessorRecord)) return Boolean(evaluate(showIf, evalCtx));
  let isLoading = false;
  const read = (name: string) => {
    const rows = collection.read(name);
    isLoading ||= collection.isFetching?.(name) === true;
    return rows;
  };
  const result = evaluate(showIf, { ...evalCtx, collection: new AccessorRecord(collection.names, read) });
  return Boolean(result) && !isLoading;
}

function canSkip(previous: NodeRendererProps, { node, evalCtx }: NodeRendererProps): boolean {
  return previous.node === node && rendersTheSame(node, previous.evalCtx, evalCtx);
}

function toolsIn(evalCtx: EvalContext, runActions: RunActions): RendererTools {
  return {
    evalCtx,
    dispatch: dispatchIn(evalCtx, runActions),
    renderChild: (node, otherCtx = evalCtx) => <NodeRenderer node={node} evalCtx={otherCtx} />,
    interpolate: text => toDisplayText(interpolate(text, evalCtx)),
  };
}
