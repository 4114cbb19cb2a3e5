import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { pickField } from '#app-renderer/values/fields.ts';
import { toDisplayText } from '#platform/dsl/expression/values.ts';

type SourceListProps = ComponentRendererProps<'SourceList'>;
export type SourceListItem = NonNullable<SourceListProps['node']['items']>[number];

/** One row of a SourceList. Missing parts are empty strings. */
export interface SourceRow {
  readonly label: string;
  readonly value: string;
  readonly icon: string;
  readonly count: string;
  readonly group: string;
}

export function rowOfItem(item: SourceListItem, interpolate: SourceListProps['interpolate']): SourceRow {
  const { label, value, icon = '', count = '', group = '' } = item;
  return { label: interpolate(label), value, icon, count: interpolate(`${count}`), group };
}

/** Rows of collections have only `_id`. */
const VALUE_FIELDS = ['id', 'value', 'key', '_id'];
const LABEL_FIELDS = ['name', 'label', 'title'];

export function rowOfRecord(record: Readonly<Record<string, unknown>>, node: SourceListProps['node']): SourceRow {
  const value = pickField(record, node.valueField, VALUE_FIELDS);
  const text = (field: string | undefined) => toDisplayText(pickField(record, field, []));
  return {
    label: toDisplayText(pickField(record, node.labelField, LABEL_FIELDS) ?? value),
    value: toDisplayText(value),
    icon: text(node.iconField),
    count: text(node.countField),
    group: text(node.groupField),
  };
}
