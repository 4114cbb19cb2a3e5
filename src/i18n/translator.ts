import { fieldAt } from '#base/records.ts';

/** Returns the message for a key, with `{name}` placeholders substituted. */
export type Translator = (key: string, vars?: Readonly<Record<string, string | number>>) => string;

export interface MessageTree {
  /** A message, a list of phrase variants, or a subtree. */
  readonly [key: string]: string | readonly string[] | MessageTree;
}

/** The message at a dotted key; undefined for a subtree or a list of variants. */
export function lookup(catalog: MessageTree, key: string): string | undefined {
  const node = fieldAt(catalog, ...key.split('.'));
  return typeof node === 'string' ? node : undefined;
}
