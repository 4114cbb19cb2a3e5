/** Gives the text of a catalog key, with `{name}` replaced by the values given. */
export type Translator = (key: string, vars?: Readonly<Record<string, string | number>>) => string;

/** A text, or the phrase variants of which a page shows one. */
type MessageLeaf = string | readonly string[];
export interface MessageTree {
  readonly [key: string]: MessageLeaf | MessageTree;
}

/** The text at a dotted key. A sub-tree or a list of variants is no text. */
export function lookup(catalog: MessageTree, key: string): string | undefined {
  let node: MessageLeaf | MessageTree | undefined = catalog;
  for (const name of key.split('.')) {
    if (!isTree(node) || !Object.hasOwn(node, name)) return undefined;
    node = node[name];
  }
  return typeof node === 'string' ? node : undefined;
}

export const isTree = (node: MessageLeaf | MessageTree | undefined): node is MessageTree =>
  typeof node === 'object' && !Array.isArray(node);
