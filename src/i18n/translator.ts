import { fieldAt } from '#base/records.ts';

/** Gives the text of a catalog key, with `{name}` replaced by the values given. */
export type Translator = (key: string, vars?: Readonly<Record<string, string | number>>) => string;

export interface MessageTree {
  /** A text, the phrase variants of which a page shows one, or a sub-tree. */
  readonly [key: string]: string | readonly string[] | MessageTree;
}

/** The text at a dotted key. A sub-tree or a list of variants is no text. */
export function lookup(catalog: MessageTree, key: string): string | undefined {
  const node = fieldAt(catalog, ...key.split('.'));
  return typeof node === 'string' ? node : undefined;
}
