import { type AnySQLiteColumn, integer, text } from 'drizzle-orm/sqlite-core';

/** A moment, stored as milliseconds since 1970. */
export const instant = <Name extends string>(name: Name) => integer(name, { mode: 'timestamp_ms' });
export const flag = <Name extends string>(name: Name) => integer(name, { mode: 'boolean' });
export const json = <Name extends string>(name: Name) => text(name, { mode: 'json' });

/** The id of the row that this one goes with: it is deleted together with that row. */
export const belongsTo = <Name extends string>(name: Name, owner: () => AnySQLiteColumn) =>
  text(name).notNull().references(owner, { onDelete: 'cascade' });
