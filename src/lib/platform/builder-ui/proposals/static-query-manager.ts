/*
 * Builds a query manager for previews that answers every read from memory: collections from the
 * rows it was given, queries from one fixed loading state. Its remaining methods do nothing.
 */
import { ownField } from '#base/records.ts';
import { AccessorRecord } from '#platform/dsl/expression/context.ts';
import type { QueryManager } from '#platform/runtime/queries/query-manager.ts';

export type CollectionRows = Readonly<Record<string, readonly unknown[]>>;

/**
 * Shared, like `LOADING`, so that repeated reads return the same reference.
 */
const NO_ROWS: readonly unknown[] = [];
const LOADING = { loading: true, error: null };

/** Never fetches: collections read the given rows, and queries stay loading. */
export function createStaticQueryManager(rows?: CollectionRows): QueryManager {
  // A collection without sample rows reads as empty rather than as missing.
  const collection = new AccessorRecord([], name => ownField(rows, name) ?? NO_ROWS);
  const queries = { query: new AccessorRecord([], () => undefined), queryState: new AccessorRecord([], () => LOADING) };
  return {
    buildCollectionAccessor: () => collection,
    buildQueryAccessors: () => queries,
    // Nothing here can be loaded or go stale, so these methods are empty.
    ensureCollection() {},
    invalidateAll() {},
    invalidateRows() {},
    refreshQueries() {},
    async reloadFailed() {},
    async prewarmQueries() {},
    async prewarmCollections() {},
  };
}
