import { isPlainRecord } from '#base/records.ts';

/** Props that hold component lists, besides `children`. */
const PREVIEW_MAIN_SLOT_KEYS = ['toolbar', 'sidebar', 'inspector', 'statusBar', 'trailing'];
/** Props whose entries have `children`. */
const PREVIEW_MAIN_LIST_KEYS = ['tabs', 'items', 'steps', 'sections'];

/** Copies the trees and numbers the nodes that have no id, depth first from 1, so equal input gives equal ids. */
export function assignNodeIds<Node>(roots: readonly Node[], prefix: string): Node[] {
  let count = 0;

  function copyLists(
    holder: Record<string, unknown>,
    keys: readonly string[],
    copy: (entry: unknown) => unknown,
  ): void {
    for (const key of keys) {
      const list = holder[key];
      if (Array.isArray(list)) holder[key] = list.map(copy);
    }
  }

  function copyEntry(entry: unknown): unknown {
    if (!isPlainRecord(entry)) return entry;
    const copy = { ...entry };
    copyLists(copy, ['children'], copyNode);
    return copy;
  }

  function copyNode(node: unknown): unknown {
    if (!isPlainRecord(node)) return node;
    const copy = { ...node, id: typeof node.id === 'string' ? node.id : `${prefix}${++count}` };
    copyLists(copy, ['children', ...PREVIEW_MAIN_SLOT_KEYS], copyNode);
    copyLists(copy, PREVIEW_MAIN_LIST_KEYS, copyEntry);
    return copy;
  }

  return roots.map(copyNode) as Node[];
}
