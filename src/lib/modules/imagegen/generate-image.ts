// Generates an image for an app. Images aren't paid in credits but counted against a quota.
import { randomUUID } from 'node:crypto';
import { db } from '#infra/db/db.ts';
import { imageGenerations } from '#infra/db/schema.ts';
import { ExpectedError } from '#infra/errors.ts';
import { affinityKey, selectProviderForSession } from '#infra/llm-proxy/providers/selection.ts';
import { saveFile } from '../apps/files/store.ts';
import { monthlyLimitMessage, type QuotaState } from '../billing/count-quota.ts';
import { planFromCode } from '../billing/plans.ts';
import { assertStorageNotFull } from '../billing/storage-cap.ts';
import { getUserPlanCode } from '../billing/user-plan.ts';
import { imageQuotaPreflight, publicImageQuotaPreflight } from './image-quota.ts';
import { callImagesGenerations } from './images-endpoint.ts';

/**
 * A user pays from a monthly quota of their own, guests from one daily pool. A missing or null
 * `planCode` is looked up.
 */
export type ImagePayer =
  { readonly kind: 'user'; readonly id: string; readonly planCode?: string | null } | { readonly kind: 'public' };

export interface ImageRequest {
  /** The app's owner, whose storage receives the file. */
  readonly tenantId: string;
  readonly appId: string;
  readonly sessionId?: string | undefined;
  readonly prompt: string;
  readonly size?: string | undefined;
  readonly payer: ImagePayer;
}

export interface GeneratedImage {
  readonly fileId: string;
  readonly url: string;
  readonly name: string;
  readonly mimeType: string;
  /** The payer's count, including this image. */
  readonly used: number;
  readonly remaining: number;
  readonly cap: number;
}

/**
 * PNG has no entry because it is the fallback.
 */
const EXTENSIONS = new Map([
  ['image/jpeg', 'jpg'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
]);
const extensionForMime = (mimeType: string): string => EXTENSIONS.get(mimeType) ?? 'png';

/**
 * Checks storage, quota and provider before the provider is called, so a refusal costs no
 * generation and leaves no row. The single `now` decides the quota period, the file name and the
 * row's time: an image started at 23:59 UTC on the last day of a month counts for that month,
 * however long the provider takes.
 */
export async function generateAppImage(
  request: ImageRequest,
  { now = new Date(), fetch = globalThis.fetch } = {},
): Promise<GeneratedImage> {
  const { tenantId, appId, prompt, size, payer } = request;
  await assertStorageNotFull(tenantId);
  const { used, remaining, cap } = await (payer.kind === 'user' ? userQuota(payer, now) : publicQuota(now));
  const provider = await selectProviderForSession({ kind: 'app-generate-image', sessionId: affinityKey(request) });
  if (!provider) {
    throw new ExpectedError(
      "No image model is configured for AI image generation (the platform admin must add a provider in the 'app-generate-image' pool).",
      'image_not_configured',
    );
  }
  const { id: providerId, baseUrl, apiKey, model } = provider;
  // `pool` and `ownerId` are what the quota counts filter on, so guests' rows carry a null owner
  // and never count for a user.
  const recordGeneration = (status: 'ok' | 'error', fileId?: string) => {
    const paidBy = { pool: payer.kind, ownerId: payer.kind === 'user' ? payer.id : null };
    const row = { id: randomUUID(), ...paidBy, appId, providerId, model, status, fileId, createdAt: now };
    return db.insert(imageGenerations).values(row);
  };

  const image = await callImagesGenerations({ baseUrl, apiKey, model, prompt, size, fetch });
  if (!image.ok) {
    // A database error here is only logged, so that the caller still learns of the provider's
    // failure.
    await recordGeneration('error').catch(error => console.warn('[imagegen] recording a failure failed:', error));
    const message = `The image provider failed to generate the image (${image.message}). Try again.`;
    throw new ExpectedError(message, 'image_generation_failed');
  }
  const { bytes, mimeType } = image;
  const name = `ai-image-${now.getTime()}.${extensionForMime(mimeType)}`;
  // Saved before it is recorded: the row needs the file's id, and a save that throws must not use
  // up quota.
  const { id: fileId } = await saveFile({ tenantId, appId, name, mimeType, bytes });
  await recordGeneration('ok', fileId);
  const url = `/api/apps/${appId}/file/${fileId}`;
  // The quota was read before this image was recorded, hence the correction: with a cap of 1 and
  // none used, the result is 1 used and 0 remaining.
  return { fileId, url, name, mimeType, used: used + 1, remaining: remaining - 1, cap };
}

/** Throws if the quota is used up. */
async function userQuota({ id, planCode }: Extract<ImagePayer, { kind: 'user' }>, now: Date): Promise<QuotaState> {
  // The resolved code, not the given one, selects the cap and is named in the message.
  const plan = planFromCode(planCode ?? (await getUserPlanCode(id))).code;
  const quota = await imageQuotaPreflight(id, plan, now);
  if (quota.allowed) return quota;
  const message = monthlyLimitMessage('AI image', quota, plan, 'generating fewer images');
  throw new ExpectedError(message, 'image_quota_exhausted');
}

/** Throws if the quota is used up. */
async function publicQuota(now: Date): Promise<QuotaState> {
  const quota = await publicImageQuotaPreflight(now);
  if (quota.allowed) return quota;
  // A cap of 0 gets its own text, since waiting for the reset would not help.
  const message =
    quota.cap === 0
      ? 'AI image generation is not available to guests on this platform. Sign in to use your own monthly image quota.'
      : `The shared daily image allowance for guests is used up (${quota.used}/${quota.cap} today). ` +
        'Sign in to use your own monthly image quota, or try again after it resets at UTC midnight.';
  throw new ExpectedError(message, 'image_public_quota_exhausted');
}
