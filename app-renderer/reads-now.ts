import { templateReferencesIdentifier } from '#platform/dsl/expression/references.ts';

/** The fields of nodes and menus that hold an expression without braces. */
const BARE_EXPRESSIONS: ReadonlySet<string> = new Set(['showIf', 'disabled', 'canNext', 'open', 'enabled']);

/** Whether anything in an app's document reads the time. The pages of the others needn't be drawn again as it passes. */
export function readsNow(value: unknown, field = ''): boolean {
  if (typeof value === 'string') {
    const template = BARE_EXPRESSIONS.has(field) && !value.includes('{{') ? `{{${value}}}` : value;
    return templateReferencesIdentifier(template, 'now');
  }
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(([name, inner]) => readsNow(inner, name));
}
