/*
 * Tells whether a user, or the guests as a group, may generate another image. Each check counts
 * the recorded successes since the start of the current month or day, reads the cap from the
 * settings, and combines both into a `QuotaState`. Nothing is reserved or written here, so the
 * count moves only when a generation is recorded elsewhere.
 */
import { eq } from 'drizzle-orm';
import { fieldAt } from '#base/records.ts';
import { imageGenerations } from '#infra/db/schema.ts';
import {
  capOr,
  countSince,
  currentDayStart,
  currentMonthStart,
  type MonthlyCaps,
  monthlyCaps,
  type QuotaState,
  quotaState,
} from '../billing/count-quota.ts';
import type { PlanCode } from '../billing/plans.ts';
import { readSetting } from '../settings/settings.ts';

interface ImageQuotaConfig {
  readonly monthlyImages: MonthlyCaps;
  /** Shared by all signed-out visitors; 0 switches their image generation off. */
  readonly publicDailyImages: number;
}

const DEFAULT_PUBLIC_DAILY_IMAGES = 50;

async function getImageQuotaConfig(): Promise<ImageQuotaConfig> {
  const stored = await readSetting('imagegen.config');
  return {
    monthlyImages: monthlyCaps(fieldAt(stored, 'monthlyImages'), 'monthlyImageGenerations'),
    publicDailyImages: capOr(fieldAt(stored, 'publicDailyImages'), DEFAULT_PUBLIC_DAILY_IMAGES),
  };
}

/**
 * Failed attempts are stored in the same table but must not use up quota.
 */
const succeeded = eq(imageGenerations.status, 'ok');

const countAppImagesThisMonth = (userId: string, now: Date): Promise<number> =>
  countSince(imageGenerations, currentMonthStart(now), eq(imageGenerations.ownerId, userId), succeeded);

/**
 * Filters on the pool instead of an owner, because guests' rows have none.
 */
const countPublicImagesToday = (now: Date): Promise<number> =>
  countSince(imageGenerations, currentDayStart(now), eq(imageGenerations.pool, 'public'), succeeded);

export const imageQuotaPreflight = async (ownerId: string, plan: PlanCode, now: Date): Promise<QuotaState> =>
  quotaState(await countAppImagesThisMonth(ownerId, now), (await getImageQuotaConfig()).monthlyImages[plan]);

export const publicImageQuotaPreflight = async (now: Date): Promise<QuotaState> =>
  quotaState(await countPublicImagesToday(now), (await getImageQuotaConfig()).publicDailyImages);
