/*
 * Keeps running totals of requests, tokens and cost for each provider and UTC hour. A call is
 * priced first, then a single upsert either starts the hour's row or adds to it. A failure is only
 * logged and the promise still resolves, so the caller can't tell that a call went uncounted.
 */
import { sql } from 'drizzle-orm';
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core';
import { HOUR_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { providerUsageHourly as hourly } from '#infra/db/schema.ts';
import type { TokenUsage } from '#modules/credits/meter.ts';
import { type PricingModel, pricingCostMicroUsd } from '#modules/credits/pricing.ts';

export interface ProviderCall {
  readonly providerId: string;
  readonly usage: TokenUsage;
  /** In US dollars. */
  readonly pricing: PricingModel;
}

/**
 * The epoch began on a full UTC hour, so dropping the remainder lands on one: 10:47:12 becomes
 * 10:00:00.
 */
const hourBucketStart = (now: Date): Date => new Date(now.getTime() - (now.getTime() % HOUR_MS));

/** Adds in the statement, so that concurrent calls lose no counts. */
const accumulate = (column: AnySQLiteColumn) => sql`${column} + excluded.${sql.identifier(column.name)}`;

/** Adds one request to the provider's current UTC hour. Never throws. */
export async function recordProviderUsage({ providerId, usage, pricing }: ProviderCall, now: Date): Promise<void> {
  try {
    // Priced inside the `try`, so that an error here is logged like a failed write.
    const costMicroUsd = pricingCostMicroUsd(usage, pricing);
    // Provider and hour identify the row. If it already holds 3 requests, the conflict branch adds
    // the new row's 1 and stores 4; `updatedAt` is replaced instead of added.
    await db
      .insert(hourly)
      .values({ providerId, bucketStart: hourBucketStart(now), requests: 1, ...usage, costMicroUsd, updatedAt: now })
      .onConflictDoUpdate({
        target: [hourly.providerId, hourly.bucketStart],
        set: {
          requests: accumulate(hourly.requests),
          inputTokens: accumulate(hourly.inputTokens),
          outputTokens: accumulate(hourly.outputTokens),
          cacheReadTokens: accumulate(hourly.cacheReadTokens),
          cacheWriteTokens: accumulate(hourly.cacheWriteTokens),
          costMicroUsd: accumulate(hourly.costMicroUsd),
          updatedAt: now,
        },
      });
  } catch (error) {
    console.error('[provider-usage] record failed:', error);
  }
}
