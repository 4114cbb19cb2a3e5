/*
 * Reads the yuan-per-dollar rate from the settings and keeps it in one module-level cache entry,
 * so a changed setting can take up to 18 minutes to show in a process.
 */
import { MINUTE_MS } from '#base/durations.ts';
import { positiveOr, readSetting } from '../settings/settings.ts';

export const DEFAULT_CNY_PER_USD = 7.2;

const CACHE_MS = 15 * MINUTE_MS;
/** Keeps the service's processes from all rereading the rate at the same moment. */
const JITTER_MS = 3 * MINUTE_MS;

let cached: { readonly rate: number; readonly expiresAt: number } | undefined;

export async function getCnyPerUsd(now = new Date(), random = Math.random): Promise<number> {
  if (cached && cached.expiresAt > now.getTime()) return cached.rate;
  const stored = await readSetting('billing.cnyPerUsd');
  // A numeric string such as '8' is accepted; an unusable value gives the default.
  const rate = positiveOr(typeof stored === 'string' ? Number(stored) : stored, DEFAULT_CNY_PER_USD);
  cached = { rate, expiresAt: now.getTime() + CACHE_MS + Math.floor(random() * JITTER_MS) };
  return rate;
}
