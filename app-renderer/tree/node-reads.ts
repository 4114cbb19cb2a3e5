// What a node reads from the evaluation context. `NodeRenderer` skips it while none of that changes, and shows an error
// in its place while it could not be loaded.
import { ownField } from '#base/records.ts';
import { findComponentDef } from '#platform/dsl/components/catalog.ts';
import type { ComponentCategory, ComponentNode } from '#platform/dsl/components/node.ts';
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
  collection(previous, next, name) {
    if (name === undefined) return false;
    const [before, after] = [previous.collection, next.collection];
    if (!(before instanceof AccessorRecord && after instanceof AccessorRecord)) return false;
    // Not `read`, which would start fetches for nodes that `showIf` hides.
    return before.peek?.(name) === after.peek?.(name) && before.errorOf?.(name) === after.errorOf?.(name);
  },
  // Reading a query is what notices that its params have changed.
  query: () => false,
  queryState: () => false,
  now: (previous, next) => previous.now === next.now,
  runtime: (previous, next) => previous.runtime === next.runtime,
};

const readsByNode = new WeakMap<ComponentNode, readonly ContextRead[]>();

function subtreeReads(node: ComponentNode): readonly ContextRead[] {
  let reads = readsByNode.get(node);
  if (!reads) {
    const all = collectReads(node, subtreeReads);
    reads = [...new Map(all.map(read => [`${read.name}.${read.member}`, read])).values()];
    readsByNode.set(node, reads);
  }
  return reads;
}

/**
 * Scans every string prop, so that no list of expression props has to be kept up to date. A label that happens to parse
 * as a read only costs a re-render. Actions are left out: they run in the newest context.
 */
function collectReads(
  node: ComponentNode,
  readsOfChild: (child: ComponentNode) => readonly ContextRead[],
): readonly ContextRead[] {
  const { components = [], actions = [] } = slotsFor(node.type) ?? {};
  const nested = new Map<unknown, readonly ContextRead[]>();
  for (const slot of actions) eachAtPath(node, slot, (_list, _index, action) => nested.set(action, []));
  for (const slot of components) {
    eachAtPath(node, slot, (_list, _index, child) => child && nested.set(child, readsOfChild(child as ComponentNode)));
  }
  const scan = (value: unknown): readonly ContextRead[] => {
    if (typeof value === 'string') return contextReadsOf(value);
    if (typeof value !== 'object' || value === null) return [];
    return nested.get(value) ?? Object.values(value).flatMap(scan);
  };
  return scan(node);
}

/** What a node can't do without: the data that decides whether it is shown, and the data that it shows. */
interface DataNeeds {
  readonly toDecide: readonly ContextRead[];
  readonly toShow: readonly ContextRead[];
}

/** Other components still work without their data: containers show the rest, and buttons act. */
const SHOWS_DATA: ReadonlySet<ComponentCategory | undefined> = new Set(['display', 'data', 'status', 'input']);

const needsByNode = new WeakMap<ComponentNode, DataNeeds>();

export function dataNeeds(node: ComponentNode): DataNeeds {
  let needs = needsByNode.get(node);
  if (!needs) {
    const category = findComponentDef(node.type)?.category;
    const showsData = SHOWS_DATA.has(category);
    needs = {
      toDecide: showsData || category === 'layout' ? contextReadsOf(node.showIf ?? '') : [],
      // Written-out items work without the numbers beside them.
      toShow: showsData ? collectReads({ ...node, items: undefined }, () => []) : [],
    };
    needsByNode.set(node, needs);
  }
  return needs;
}

/** Why one of these reads has no data: a collection or a query could not be loaded. */
export function loadErrorIn(reads: readonly ContextRead[], { collection, query }: EvalContext): string | undefined {
  for (const { name, member = '' } of reads) {
    const data = name === 'collection' ? collection : name === 'query' && query;
    if (!(data instanceof AccessorRecord)) continue;
    const error = data.errorOf?.(member);
    if (error === undefined) continue;
    // So that a query is fetched again when its params change.
    data.read(member);
    return error;
  }
  return undefined;
}
