import { isPlainRecord, ownField } from '#base/records.ts';

/** What a list draws its children with: the item as `this`, and what tells it from the others. */
export interface ListItem {
  readonly key: string | number;
  readonly value: object;
}

const KEY_FIELDS = ['id', '_id', 'uuid', 'key'];

export function listItems(items: readonly unknown[], itemKey: string | undefined): readonly ListItem[] {
  const seen = new Map<string, number>();
  return items.map((item, index) => {
    const value = typeof item === 'object' && item !== null ? item : { value: item };
    const key = identityOf(value, itemKey) ?? index;
    // Where data repeats an identity, blocks that share one would stay on the page when their items go. 1 and "1" are one.
    const repeats = seen.get(`${key}`) ?? 0;
    seen.set(`${key}`, repeats + 1);
    return { key: repeats === 0 ? key : `${key} (${repeats})`, value };
  });
}

function identityOf(item: object, itemKey: string | undefined): string | number | undefined {
  if (!isPlainRecord(item)) return undefined;
  const candidates = (itemKey === undefined ? KEY_FIELDS : [itemKey, ...KEY_FIELDS]).map(name => ownField(item, name));
  return candidates.find(id => typeof id === 'string' || typeof id === 'number') as string | number | undefined;
}
