/**
 * Why a call can't be sent, or nothing. JSON leaves out what has no value, so a filter in which nothing has one would
 * arrive empty, and an empty filter changes or deletes every row. The runtime of operations' bodies holds this text too:
 * it uses nothing from outside itself.
 */
export function refuseLostFilter(operation: string, params: unknown): string | undefined {
  if (!['platform.db.update', 'platform.db.increment', 'platform.db.delete'].includes(operation)) return undefined;
  const filter: Record<string, unknown> = Object(Object(params).where);
  const fields = Object.keys(filter);
  if (fields.length === 0 || fields.some(field => filter[field] !== undefined)) return undefined;
  return `${operation} would reach every row: nothing in its filter has a value (${fields.join(', ')})`;
}
