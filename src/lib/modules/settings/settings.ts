import { eq, sql } from 'drizzle-orm';
import { parseJson } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { systemSettings } from '#infra/db/schema.ts';

/** The unvalidated value of a service setting; undefined if its row is missing or doesn't hold JSON. */
export async function readSetting(key: string): Promise<unknown> {
  const json = sql<string>`${systemSettings.value}`;
  const row = await db.select({ json }).from(systemSettings).where(eq(systemSettings.key, key)).get();
  return parseJson(row?.json);
}

/** A setting's value if it is a finite number of 0 or more, otherwise the default. */
export const nonNegativeOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : fallback;

export const positiveOr = (value: unknown, fallback: number): number => nonNegativeOr(value, 0) || fallback;
