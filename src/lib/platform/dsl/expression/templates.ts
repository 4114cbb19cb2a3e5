import { BoundedCache } from '#base/bounded-cache.ts';
import { isPlainRecord, setOwnField } from '#base/records.ts';
import type { EvalContext } from './context.ts';
import { evaluate } from './evaluate.ts';
import { type Segments, singleExpression, splitSegments } from './segments.ts';
import { toDisplayText } from './values.ts';

type Template = Segments | { readonly single: string };

const CACHED_TEMPLATES = 5000;
const templates = new BoundedCache<Template>(CACHED_TEMPLATES);

function templateOf(text: string): Template {
  let template = templates.get(text);
  if (template === undefined) {
    const single = singleExpression(text);
    template = single === undefined ? splitSegments(text) : { single };
    templates.set(text, template);
  }
  return template;
}

/**
 * Resolves a string with `{{ }}` segments. One whole segment gives its value of any kind; otherwise each segment is
 * replaced by its value's text, empty for absent and null. Anything but a string is returned unchanged.
 */
export function interpolate(value: unknown, context: EvalContext, textOf = toDisplayText): unknown {
  if (typeof value !== 'string' || !value.includes('{{')) return value;
  const template = templateOf(value);
  if ('single' in template) return evaluate(template.single, context);
  let text = template.literals[0] as string;
  for (const [index, expression] of template.expressions.entries()) {
    text += textOf(evaluate(expression, context)) + template.literals[index + 1];
  }
  return text;
}

/**
 * Resolves every string at any depth of arrays and plain objects. Values with nothing to resolve keep their identity,
 * so callers can detect that nothing changed.
 */
export function resolveValueDeep(value: unknown, context: EvalContext): unknown {
  if (typeof value === 'string') return interpolate(value, context);
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (const [index, item] of value.entries()) {
      const resolved = resolveValueDeep(item, context);
      if (Object.is(resolved, item)) continue;
      copy ??= [...value];
      copy[index] = resolved;
    }
    return copy ?? value;
  }
  if (!isPlainRecord(value)) return value;
  let copy: Record<string, unknown> | undefined;
  for (const [key, field] of Object.entries(value)) {
    const resolved = resolveValueDeep(field, context);
    if (Object.is(resolved, field)) continue;
    copy ??= { ...value };
    setOwnField(copy, key, resolved);
  }
  return copy ?? value;
}
