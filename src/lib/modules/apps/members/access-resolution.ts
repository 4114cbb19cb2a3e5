// Resolves a caller's access context from the published version's rules and the caller's membership.
import { eq } from 'drizzle-orm';
import { fieldAt } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { appAccessPolicies, apps, appVersions } from '#infra/db/schema.ts';
import { memoized } from '#infra/request-memo.ts';
import {
  type AccessContext,
  accessContextFor,
  type CompiledAccessPolicy,
  compileAccessPolicy,
  EMPTY_ACCESS_POLICY,
  parseStoredAccessPolicy,
  policyUsesRoles,
} from '#platform/dsl/access/access.ts';
import { AppAccessSchema } from '#platform/dsl/document/access-schema.ts';
import { findMemberForUser, getMemberSettings } from './members.ts';

export interface AccessCaller {
  readonly appId: string;
  /** The app's owner. */
  readonly ownerId: string;
  readonly viewer?: { readonly kind: 'user' | 'guest'; readonly id: string } | undefined;
}

/**
 * The access context of an operation's caller, by default under the rules of the published version. Scheduled runs act as
 * the system, which passes every rule.
 */
export async function resolveAccessContext(
  context: {
    readonly tenantId: string;
    readonly appId: string;
    readonly viewer?: AccessCaller['viewer'];
    readonly scheduled?: boolean | undefined;
  },
  rules?: CompiledAccessPolicy,
): Promise<AccessContext> {
  const { tenantId: ownerId, appId, viewer, scheduled } = context;
  if (scheduled) return accessContextFor(EMPTY_ACCESS_POLICY, { isOwner: true, signedIn: false, system: true });
  const policy = rules ?? (await memoized(`p:${appId}`, () => loadPublishedAccessPolicy(appId)));
  return accessContextForViewer(policy, { appId, ownerId, viewer });
}

export async function accessContextForViewer(
  policy: CompiledAccessPolicy,
  { appId, ownerId, viewer }: AccessCaller,
): Promise<AccessContext> {
  const signedIn = viewer?.kind === 'user';
  const isOwner = signedIn && viewer.id === ownerId;
  if (!signedIn || !policyUsesRoles(policy)) return accessContextFor(policy, { isOwner, signedIn });
  if (isOwner) {
    const { ownerRoles } = await memoized(`s:${appId}`, () => getMemberSettings(appId));
    return accessContextFor(policy, { isOwner, signedIn, ownerRoles });
  }
  const member = await memoized(`m:${appId}:${viewer.id}`, () => findMemberForUser(appId, viewer.id));
  return accessContextFor(policy, {
    isOwner,
    signedIn,
    memberRoles: member?.status === 'active' ? member.roles : [],
    disabled: member?.status === 'disabled',
  });
}

/** The policy of the app's published version; the empty policy if it has none. */
export async function loadPublishedAccessPolicy(appId: string): Promise<CompiledAccessPolicy> {
  const published = await db
    .select({ versionId: apps.publishedVersionId, policy: appAccessPolicies.policy })
    .from(apps)
    .leftJoin(appAccessPolicies, eq(appAccessPolicies.versionId, apps.publishedVersionId))
    .where(eq(apps.id, appId))
    .get();
  if (!published?.versionId) return EMPTY_ACCESS_POLICY;
  const cached = parseStoredAccessPolicy(published.policy);
  if (cached) return cached;
  const { versionId } = published;
  const version = await db
    .select({ spec: appVersions.spec })
    .from(appVersions)
    .where(eq(appVersions.id, versionId))
    .get();
  if (!version) return EMPTY_ACCESS_POLICY;
  const policy = compileStoredSpecPolicy(version.spec);
  await cacheVersionPolicy(versionId, policy);
  return policy;
}

/** Compiles a stored document's access rules. Fails closed: malformed rules throw instead of being ignored. */
export function compileStoredSpecPolicy(spec: unknown): CompiledAccessPolicy {
  const rules = fieldAt(spec, 'access');
  if (rules === undefined || rules === null) return EMPTY_ACCESS_POLICY;
  const { data: access } = AppAccessSchema.safeParse(rules);
  if (!access) throw new Error('app access policy is malformed — refusing to run without it (fail closed)');
  return compileAccessPolicy({ access });
}

/** Caches a version's compiled policy, best effort. */
export async function cacheVersionPolicy(versionId: string, policy: CompiledAccessPolicy): Promise<void> {
  try {
    const row = { versionId, policy: JSON.stringify(policy), createdAt: new Date() };
    await db.insert(appAccessPolicies).values(row).onConflictDoNothing();
  } catch {
    // The next load compiles the policy again.
  }
}
