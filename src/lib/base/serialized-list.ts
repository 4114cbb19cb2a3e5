/** A long list that another thread has serialized, so that this one can forward it without parsing it. */
export class SerializedList {
  /** The list's JSON in UTF-8. */
  readonly json: Uint8Array;
  readonly length: number;
  /** The first entries, for a preview. */
  readonly head: readonly unknown[];

  constructor({ json, length, head }: Pick<SerializedList, 'json' | 'length' | 'head'>) {
    this.json = json;
    this.length = length;
    this.head = head;
  }

  get text(): string {
    return new TextDecoder().decode(this.json);
  }
}
