import { isPlainRecord, ownField } from '#base/records.ts';

/** A list item's React key and the value that its children see as `this`. */
export interface ListItem {
  readonly key: string | number;
  readonly value: Item;
}

type Item = Readonly<Record<string, unknown>>;

/** What expressions see as `this` for a list's element: objects as they are, anything else as `this.value`. */
export const asItem = (element: unknown): Item =>
  typeof element === 'object' && element !== null ? (element as Item) : { value: element };

const KEY_FIELDS = ['id', '_id', 'uuid', 'key'];

export function listItems(items: readonly unknown[], itemKey: string | undefined): readonly ListItem[] {
  const seen = new Map<string, number>();
  return items.map((item, index) => {
    const value = asItem(item);
    const key = identityOf(value, itemKey) ?? index;
    // Duplicate React keys leave stale elements behind, so make them unique. React treats 1 and "1" as the same key.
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
