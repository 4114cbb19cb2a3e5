export interface GlossaryEntry {
  readonly term: string;
  readonly definition: string;
}

/** The part of a hast node that the glossary plugin uses. */
export interface DocumentNode {
  type: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  value?: string;
  children?: DocumentNode[];
}

/** Matches any term, preferring the longest where several start at the same position. */
export function buildGlossaryRegex(entries: readonly GlossaryEntry[]): RegExp | null {
  const terms = entries
    .map(({ term }) => term.trim())
    .filter(Boolean)
    .sort((a, b) => b.length - a.length);
  return terms.length === 0 ? null : new RegExp(terms.map(termPattern).join('|'), 'giu');
}

/** ASCII words match on word boundaries. Other terms match anywhere, since CJK text has no spaces between words. */
function termPattern(term: string): string {
  const escaped = RegExp.escape(term);
  return /^\w+$/.test(term) ? `(?<![A-Za-z0-9_])${escaped}(?![A-Za-z0-9_])` : escaped;
}

/** Definitions by lower-case term. The last duplicate wins. */
export const glossaryDefinitions = (entries: readonly GlossaryEntry[]): ReadonlyMap<string, string> =>
  new Map(entries.map(({ term, definition }) => [term.trim().toLowerCase(), definition]));

const SKIPPED_TAGS = new Set(['code', 'pre', 'a', 'script', 'style']);

/** A rehype plugin that marks every occurrence of a term. */
export function glossaryTreePlugin(entries: readonly GlossaryEntry[]): () => (tree: DocumentNode) => void {
  const pattern = buildGlossaryRegex(entries);
  const mark = (node: DocumentNode): void => {
    if (!pattern || !node.children || SKIPPED_TAGS.has(node.tagName ?? '')) return;
    node.children = node.children.flatMap(child => {
      if (child.type === 'text') return splitGlossaryText(child.value ?? '', pattern) ?? child;
      mark(child);
      return child;
    });
  };
  return () => mark;
}

/** Splits a text into text nodes and one span for each term. Returns null if no term occurs. */
export function splitGlossaryText(text: string, pattern: RegExp): DocumentNode[] | null {
  const pieces: DocumentNode[] = [];
  let end = 0;
  const addText = (value: string) => value && pieces.push({ type: 'text', value });
  for (const { 0: term, index } of text.matchAll(pattern)) {
    addText(text.slice(end, index));
    const children = [{ type: 'text', value: term }];
    pieces.push({ type: 'element', tagName: 'span', properties: { dataGlossaryTerm: term }, children });
    end = index + term.length;
  }
  if (end === 0) return null;
  addText(text.slice(end));
  return pieces;
}
