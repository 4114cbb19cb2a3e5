/**
 * What an expression is evaluated against. An identifier names one of these fields; nothing else is visible.
 * Components add `this` with a copy: `{ ...context, this: row }`.
 */
export interface EvalContext {
  /** The session state. */
  readonly state: Readonly<Record<string, unknown>>;
  /** Rows of the declared collections by name; a plain record where none can be read. */
  readonly collection: AccessorRecord | Readonly<Record<string, unknown>>;
  /** Results of the declared queries by name. */
  readonly query?: AccessorRecord;
  /** `{ loading, error }` of the declared queries by name. */
  readonly queryState?: AccessorRecord;
  /** Epoch milliseconds while the page's heartbeat runs, else 0. */
  readonly now?: number;
  readonly runtime?: {
    readonly locale: string | null;
    readonly timezone: string | null;
    readonly viewer: object | null;
  };
  /** The values local to one action chain. */
  readonly $?: Readonly<Record<string, unknown>>;
  /** The current item: a row, an event's payload, an element of a projection. */
  readonly this?: unknown;
  /** `random` and `randomInt` run only in the dispatch phase. */
  readonly __phase?: 'render' | 'dispatch';
}

/** A record whose fields are computed on read. A read may start a fetch but returns synchronously. */
export class AccessorRecord {
  /** The enumerable names; `read` may accept others too. */
  readonly names: Iterable<string>;
  readonly read: (name: string) => unknown;
  /** Like `read`, but never starts a fetch, and returns undefined for a field that isn't loaded. */
  readonly peek: AccessorRecord['read'] | undefined;
  /** Why a field has no value: it could not be loaded. */
  readonly errorOf: ((name: string) => string | undefined) | undefined;
  /** Whether a field's first rows are being fetched, or a query's first result for its params. */
  readonly isLoading: ((name: string) => boolean) | undefined;

  constructor(
    names: Iterable<string>,
    read: (name: string) => unknown,
    { peek, errorOf, isLoading }: Partial<Pick<AccessorRecord, 'peek' | 'errorOf' | 'isLoading'>> = {},
  ) {
    this.names = names;
    this.read = read;
    this.peek = peek;
    this.errorOf = errorOf;
    this.isLoading = isLoading;
  }

  toJSON(): Record<string, unknown> {
    return Object.fromEntries(Array.from(this.names, name => [name, this.read(name)]));
  }
}
