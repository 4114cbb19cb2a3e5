/**
 * The expression of a string that is one whole `{{ }}`. It may itself contain "}}", as nested records do, unless
 * another segment opens after it: "{{a}} and {{b}}" is a template.
 */
export function singleExpression(text: string): string | undefined {
  if (!text.includes('{{')) return undefined;
  const trimmed = text.trim();
  if (trimmed.length < 5 || !trimmed.startsWith('{{') || !trimmed.endsWith('}}')) return undefined;
  const inner = trimmed.slice(2, -2);
  const close = inner.indexOf('}}');
  return close >= 0 && inner.includes('{{', close + 2) ? undefined : inner.trim();
}

export interface Segments {
  /** The strings before, between and after the expressions: one more than there are expressions. */
  readonly literals: readonly string[];
  readonly expressions: readonly string[];
}

/** Splits a template at its `{{ }}` segments. A segment ends at the first "}}" after at least one character. */
export function splitSegments(text: string): Segments {
  const literals: string[] = [];
  const expressions: string[] = [];
  let end = 0;
  for (;;) {
    const open = text.indexOf('{{', end);
    const close = open < 0 ? -1 : text.indexOf('}}', open + 3);
    if (close < 0) break;
    literals.push(text.slice(end, open));
    expressions.push(text.slice(open + 2, close).trim());
    end = close + 2;
  }
  literals.push(text.slice(end));
  return { literals, expressions };
}
