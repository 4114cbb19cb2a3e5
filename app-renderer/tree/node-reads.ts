// What a node's subtree reads from the evaluation context, so that `NodeRenderer` can skip it while none of that
// changes.
import { ownField } from '#base/records.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { AccessorRecord, type EvalContext } from '#platform/dsl/expression/context.ts';
import { type ContextRead, contextReadsOf } from '#platform/dsl/expression/references.ts';
import { slotsFor } from '#platform/dsl/loading/slots.ts';
import { eachAtPath } from '#platform/dsl/loading/walk.ts';

/** Whether rendering the node in `next` gives the same result, and starts the same fetches, as in `previous`. */
export function rendersTheSame(node: ComponentNode, previous: EvalContext, next: EvalContext): boolean {
  if (previous === next) return true;
  // Always compared: the node's actions keep these two from the context of its last render.
  if (previous.this !== next.this || previous.$ !== next.$) return false;
  return subtreeReads(node).every(({ name, member }) => IS_UNCHANGED[name](previous, next, member));
}

/**
 * The context with only the state keys that the node's subtree names. A renderer that reads another key from it would
 * go stale when its node is skipped; this way it never gets a value, which its first test shows.
 */
export function narrowContext(node: ComponentNode, context: EvalContext): EvalContext {
  const entries: [string, unknown][] = [];
  for (const { name, member } of subtreeReads(node)) {
    if (name !== 'state') continue;
    if (member === undefined) return context;
    entries.push([member, ownField(context.state, member)]);
  }
  return { ...context, state: Object.fromEntries(entries) };
}

type IsUnchanged = (previous: EvalContext, next: EvalContext, member: string | undefined) => boolean;

const IS_UNCHANGED: Readonly<Record<ContextRead['name'], IsUnchanged>> = {
  state: (previous, next, key) =>
    key === undefined ? previous.state === next.state : ownField(previous.state, key) === ownField(next.state, key),
  // Rows that aren't loaded count as changed, because only another read retries a failed load.
  collection(previous, next, name) {
    const rows = loadedRows(next, name);
    return rows !== undefined && rows === loadedRows(previous, name);
  },
  // Reading a query is what notices that its params have changed.
  query: () => false,
  queryState: () => false,
  now: (previous, next) => previous.now === next.now,
  runtime: (previous, next) => previous.runtime === next.runtime,
};

/** Uses `peek`, since `read` would start fetches for nodes that `showIf` hides. */
const loadedRows = ({ collection }: EvalContext, name: string | undefined): unknown =>
  name !== undefined && collection instanceof AccessorRecord ? collection.peek?.(name) : undefined;

const readsByNode = new WeakMap<ComponentNode, readonly ContextRead[]>();

function subtreeReads(node: ComponentNode): readonly ContextRead[] {
  let reads = readsByNode.get(node);
  if (!reads) {
    reads = [...new Map(collectReads(node).map(read => [`${read.name}.${read.member}`, read])).values()];
    readsByNode.set(node, reads);
  }
  return reads;
}

/**
 * Scans every string prop, so that no list of expression props has to be kept up to date. A label that happens to parse
 * as a read only costs a re-render. Actions are left out: they run in the newest context.
 */
function collectReads(node: ComponentNode): readonly ContextRead[] {
  const { components = [], actions = [] } = slotsFor(node.type) ?? {};
  const nested = new Map<unknown, readonly ContextRead[]>();
  for (const slot of actions) eachAtPath(node, slot, (_list, _index, action) => nested.set(action, []));
  for (const slot of components) {
    eachAtPath(node, slot, (_list, _index, child) => child && nested.set(child, subtreeReads(child as ComponentNode)));
  }
  const scan = (value: unknown): readonly ContextRead[] => {
    if (typeof value === 'string') return contextReadsOf(value);
    if (typeof value !== 'object' || value === null) return [];
    return nested.get(value) ?? Object.values(value).flatMap(scan);
  };
  return scan(node);
}
