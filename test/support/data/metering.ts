// Rows of the AI gateway and the credit meter, for tests.
import { sql } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { agentProviders, creditLedger, systemSettings } from '#infra/db/schema.ts';

/** Adds a provider of the "inner" pool, with the key `key-of-<id>` and the model `<id>-model`. */
export async function addProvider(id: string, values: Partial<typeof agentProviders.$inferInsert> = {}): Promise<void> {
  const identity = { id, label: id, apiKey: `key-of-${id}`, model: `${id}-model` };
  const times = { createdAt: new Date(0), updatedAt: new Date(0) };
  await db.insert(agentProviders).values({ ...identity, scope: 'inner', ...times, ...values });
}

export async function setSetting(key: string, value: unknown): Promise<void> {
  const row = { key, value, updatedAt: new Date(0) };
  await db.insert(systemSettings).values(row).onConflictDoUpdate({ target: systemSettings.key, set: row });
}

/** The whole ledger, in the order of writing. */
export const readLedger = async () => db.select().from(creditLedger).orderBy(sql`rowid`);

/** The ledger rows of model calls. */
export const readCharges = async () => (await readLedger()).filter(row => row.turnId !== null);
