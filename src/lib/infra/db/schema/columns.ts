import { type AnySQLiteColumn, integer, text } from 'drizzle-orm/sqlite-core';

/** A timestamp, stored as epoch milliseconds. */
export const instant = <Name extends string>(name: Name) => integer(name, { mode: 'timestamp_ms' });
export const flag = <Name extends string>(name: Name) => integer(name, { mode: 'boolean' });
export const json = <Name extends string>(name: Name) => text(name, { mode: 'json' });

/** A required foreign key with ON DELETE CASCADE. */
export const belongsTo = <Name extends string>(name: Name, owner: () => AnySQLiteColumn) =>
  text(name).notNull().references(owner, { onDelete: 'cascade' });
