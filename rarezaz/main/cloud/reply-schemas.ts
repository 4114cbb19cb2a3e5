// What the host reads of the service's replies. A malformed entry of a list is dropped, and a mistyped detail reads as
// absent, so that one odd value hides neither the rest of a reply nor what is already on this device.
import { z } from 'zod';
import { fieldAt, isPlainRecord } from '#base/records.ts';
import { lenient, validEntries, validValues } from '#base/tolerant-schema.ts';
import { UiMessageSchema } from '#platform/agent/transcript-schema.ts';
import { SpecRequirementsSchema } from '#platform/dsl/compatibility/requirements.ts';
import { MODEL_TIERS } from '#rarezaz/shared/cloud.ts';
import type { AppAuthor } from '#rarezaz/shared/installed-app.ts';
import { CloudError } from '../errors.ts';

const text = z.string();
/**
 * Null stands for a missing or mistyped value too, so such a field can't fail the object around
 * it.
 */
const textOrNull = text.nullable().catch(null);
/**
 * An explicit null stays null here; a mistyped value becomes undefined.
 */
const maybeText = text.nullish().catch(undefined);
const countOrNull = z.number().nullable().catch(null);
const count = z.number().catch(0);

/** Services may add fields. */
export const AppAuthorSchema: z.ZodType<AppAuthor> = z.looseObject({
  userId: text,
  username: maybeText,
  displayName: maybeText,
  avatarUrl: maybeText,
  profileUrl: maybeText,
});

/**
 * `ok` alone is strict: without a boolean there, the call fails instead of passing for a verdict.
 */
export const packageVerdict = z.object({
  ok: z.boolean(),
  reason: lenient(text),
  revoked: lenient(z.boolean()),
  provenance: lenient(text),
  author: lenient(AppAuthorSchema),
});

export const updates = z.object({
  updates: validEntries(z.object({ appId: text, latestVersionId: text, requires: SpecRequirementsSchema })),
});

export const revocations = z.object({ revoked: validEntries(z.object({ appId: text })) });

/**
 * Wraps a successful body in the envelope; errors go through the endpoint's `failed` instead. A
 * body without `result` is still a success, with the value undefined.
 */
export const operationResult = z
  .object({ result: z.unknown().optional() })
  .transform(({ result }) => ({ ok: true, value: result }) as const);

/**
 * "named" without a name fails the schema, which the endpoint's `failed` then turns into "skip".
 */
export const sessionName = z.discriminatedUnion('outcome', [
  z.object({ outcome: z.literal('named'), name: text }),
  z.object({ outcome: z.enum(['skip', 'error']) }),
]);

/**
 * A null `user` is a valid reply and is unwrapped to null, but a user without an id makes the call
 * throw.
 */
export const user = z
  .object({
    user: z
      .object({
        id: text,
        username: textOrNull,
        displayName: textOrNull,
        avatarUrl: textOrNull,
        email: maybeText,
        role: lenient(text),
      })
      .nullable(),
  })
  .transform(({ user }) => user);

/**
 * An app without an id or landing path is dropped. An unknown target reads as "web", and a missing
 * name as an empty string.
 */
export const ownApps = z.object({
  apps: validEntries(
    z.object({
      id: text,
      name: text.catch(''),
      description: textOrNull,
      target: z.enum(['rarezaz', 'web']).catch('web'),
      updatedAt: text.catch(''),
      publishedVersionId: textOrNull,
      landingPath: text,
    }),
  ),
});

/**
 * A tier or state that this host doesn't know drops just that entry. An unreadable token count is
 * null, but an unreadable balance is 0.
 */
export const tierAccess = z.object({
  tiers: validEntries(
    z.object({
      tier: z.enum(MODEL_TIERS),
      state: z.enum(['tokens', 'credit', 'locked']),
      remainingTokens: countOrNull,
      capTokens: countOrNull,
    }),
  ),
  creditBalanceMicro: count,
});

export const newAppId = z.unknown().transform(body => {
  const id = fieldAt(body, 'appId');
  if (typeof id === 'string' && id !== '') return id;
  // Zod doesn't catch what a transform throws, so this error passes through `safeParse` and
  // reaches the caller with its own message.
  throw new CloudError('create app: no id in response');
});

/** Services may add fields. */
const builderSession = z.looseObject({ id: text, name: maybeText });

/**
 * A draft without a version id or a builder session is refused as a whole, while a malformed asset
 * only drops out of the list.
 */
export const ownDraft = z.object({
  spec: z.unknown(),
  versionId: text,
  // The host computes missing requirements from the document.
  requires: lenient(SpecRequirementsSchema),
  assets: validEntries(z.object({ name: text, mimeType: lenient(text) })),
  builderSession: builderSession,
  liveTurnActive: z.boolean().catch(false),
  builderModelTier: textOrNull,
});

const row = z.custom<Readonly<Record<string, unknown>>>(isPlainRecord, 'expected a row');

/**
 * For example, `{ notes: [{ a: 1 }, 5] }` gives `{ notes: [{ a: 1 }] }`, and a reply without
 * `collections` gives an empty record.
 */
export const appData = z
  .object({ collections: validValues(validEntries(row)).default({}) })
  .transform(({ collections }) => collections);

/**
 * Nothing is repaired here: a missing `live` or `messages` fails the call. The messages themselves
 * pass unchecked.
 */
export const turnState = z.object({ live: z.boolean(), messages: z.array(z.unknown()) });

export const tokenStats = z.object({
  input: count,
  output: count,
  cacheRead: count,
  cacheCreate: count,
  turns: count,
});

export const builderSessions = z
  .object({ sessions: validEntries(builderSession) })
  .transform(({ sessions }) => sessions);

export const newBuilderSession = z.object({ session: builderSession }).transform(({ session }) => session);

/**
 * An outcome needs a known status and a numeric `at` to be kept. A missing list reads as empty,
 * the same result that the endpoint gives for a 404.
 */
export const agentOutcomes = z
  .object({
    outcomes: validEntries(
      z.object({
        invokeId: maybeText,
        agentName: maybeText,
        status: z.enum(['ok', 'error']),
        output: z.unknown().optional(),
        errorCode: lenient(text),
        at: z.number(),
      }),
    ).default([]),
  })
  .transform(({ outcomes }) => outcomes);

export const agentMessages = z
  .object({ agents: validValues(validEntries(UiMessageSchema)).default({}) })
  .transform(({ agents }) => agents);
