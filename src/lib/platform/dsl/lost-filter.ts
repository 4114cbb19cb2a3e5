/**
 * Why a call can't be sent, or nothing. JSON leaves out what has no value: a filter without its `_id`, or without all of
 * its fields, would change or delete rows that nobody meant. The runtime of operations' bodies holds this text too, so it
 * uses nothing from outside itself.
 */
export function refuseLostFilter(operation: string, params: unknown): string | undefined {
  if (!['platform.db.update', 'platform.db.increment', 'platform.db.delete'].includes(operation)) return undefined;
  const filter: Record<string, unknown> = Object(Object(params).where);
  const fields = Object.keys(filter);
  const lost = fields.filter(field => filter[field] === undefined);
  if (!lost.includes('_id') && (lost.length === 0 || lost.length < fields.length)) return undefined;
  return `${operation} would reach rows it was not meant for: its filter has no value for ${lost.join(', ')}`;
}
