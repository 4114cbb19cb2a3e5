/**
 * Returns the error message for a write whose filter has a member without a value. JSON drops such a member, so the
 * write would hit more rows than intended, unless `_id` names the row. The same goes for an operation body that looks for
 * one row, since it would update any that it finds. This function's source also runs inside operation contexts, so it
 * must not reference anything outside itself.
 */
export function refuseLostFilter(operation: string, params: unknown, isBody = false): string | undefined {
  const { where, limit, orderBy } = Object(params);
  const findsAnyRow = isBody && operation === 'platform.db.query' && limit === 1 && !orderBy?.length;
  const isWrite = ['platform.db.update', 'platform.db.increment', 'platform.db.delete'].includes(operation);
  if (!isWrite && !findsAnyRow) return undefined;
  const filter: Record<string, unknown> = Object(where);
  const isLost = (field: string) => ['undefined', 'function', 'symbol'].includes(typeof filter[field]);
  const lost = Object.keys(filter).filter(isLost);
  if (lost.length === 0 || !isLost('_id')) return undefined;
  return `${operation} would reach rows it was not meant for: its filter has no value for ${lost.join(', ')}`;
}
