import { isPlainRecord } from '#base/records.ts';
import { pickLocalized } from '#i18n/localized.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { LOCALE_PATTERN, type LocalizableString } from '#platform/dsl/primitives/localizable.ts';

/** Props that hold a single localizable text. */
export const LOCALIZED_TEXT_PROPS: ReadonlySet<string> = new Set([
  'label',
  'title',
  'content',
  'description',
  'placeholder',
  'hint',
  'value',
  'emptyText',
  'caption',
  'xLabel',
  'yLabel',
  'alt',
  'fallback',
  'subtitle',
  'eyebrow',
  'brand',
  'copyright',
]);

/** Props that hold an array of objects with a localizable `label`. */
export const LOCALIZED_LABEL_LIST_PROPS: ReadonlySet<string> = new Set([
  'tabs',
  'columns',
  'fields',
  'items',
  'options',
  'rowActions',
  'links',
  'suggestions',
  'steps',
  'sections',
  'commands',
]);

/** Props that hold an array of objects whose fields are all localizable. */
export const LOCALIZED_RECORD_LIST_PROPS: ReadonlySet<string> = new Set(['glossary']);

/**
 * Localizes a node's own texts; children are localized when they render. Unchanged values, the node included, keep
 * their identity to avoid re-renders.
 */
export function localizeNodeProps<Node extends ComponentNode>(
  node: Node,
  locale: string | undefined,
  defaultLocale: string,
): Node {
  const localize = (value: unknown) =>
    isLocalizedValue(value) ? pickLocalized(value, locale ?? defaultLocale, defaultLocale) : value;
  return withFields(node, (value, name) => {
    if (LOCALIZED_TEXT_PROPS.has(name)) return localize(value);
    if (!Array.isArray(value)) return value;
    if (LOCALIZED_RECORD_LIST_PROPS.has(name)) return withEntries(value, localize);
    if (LOCALIZED_LABEL_LIST_PROPS.has(name))
      return withEntries(value, (field, key) => (key === 'label' ? localize(field) : field));
    return value;
  });
}

/** A text, or a record of texts by locale. */
export function isLocalizedValue(value: unknown): value is LocalizableString {
  if (typeof value === 'string') return true;
  return isPlainRecord(value) && Object.keys(value).some(key => LOCALE_PATTERN.test(key));
}

type FieldChange = (value: unknown, name: string) => unknown;

function withFields<Fields extends Record<string, unknown>>(record: Fields, change: FieldChange): Fields {
  let copy: Record<string, unknown> | undefined;
  for (const [name, value] of Object.entries(record)) {
    const changed = change(value, name);
    if (changed === value) continue;
    copy ??= { ...record };
    copy[name] = changed;
  }
  return (copy as Fields | undefined) ?? record;
}

function withEntries(list: readonly unknown[], change: FieldChange): readonly unknown[] {
  const changed = list.map(entry => (isPlainRecord(entry) ? withFields(entry, change) : entry));
  return changed.some((entry, index) => entry !== list[index]) ? changed : list;
}
