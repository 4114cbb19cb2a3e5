// Chooses a provider from a pool: sticky for each session, otherwise at random by weight.
import { and, eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { agentProviders, providerSessionAffinity } from '#infra/db/schema.ts';
import { debug } from './debug.ts';
import {
  getProvider,
  getProviderForProxy,
  type ProviderPool,
  type ProviderRow,
  type ProxyProvider,
  type SelectedProvider,
  toProxyProvider,
  toSelected,
} from './providers.ts';

export interface ProviderRequest {
  readonly kind: ProviderPool;
  /** Any key that the choice should stick to. */
  readonly sessionId: string;
  /** Required for the "code" pool and ignored for the others. */
  readonly tier?: ProviderRow['tier'];
  readonly prefer?: { readonly webSearch?: boolean };
}

export interface ProviderResolution {
  readonly provider: ProxyProvider;
  /** The model of the provider that the token was bound to, even if another one serves. */
  readonly boundModel: string;
  readonly failedOverTo: string | null;
}

export interface SelectionOptions {
  readonly now?: Date;
  readonly random?: () => number;
}

const NO_TIER = '';

/** The session key of an app's call, which may be made outside any session. */
export const affinityKey = (call: { readonly appId: string; readonly sessionId?: string | undefined }): string =>
  call.sessionId || `app:${call.appId}`;

export async function selectProviderForSession(
  { kind, sessionId, tier: requestedTier, prefer }: ProviderRequest,
  { now = new Date(), random = Math.random }: SelectionOptions = {},
): Promise<SelectedProvider | null> {
  if (kind === 'code' && !requestedTier) throw new Error('selectProviderForSession: tier is required for code agents');
  const tier = (kind === 'code' && requestedTier) || null;
  const isPreferred = (row: ProviderRow) => prefer?.webSearch !== true || row.supportsWebSearch;

  const sticky = await findSticky(kind, sessionId, tier);
  if (sticky && isPreferred(sticky)) return toSelected(sticky);

  const { enabled, scope, tier: tierColumn } = agentProviders;
  const pool = await db
    .select()
    .from(agentProviders)
    .where(and(eq(scope, kind), eq(enabled, true), tier ? eq(tierColumn, tier) : undefined));
  const preferred = pool.filter(isPreferred);
  if (sticky && preferred.length === 0) return toSelected(sticky);
  const picked = weightedPick(preferred.length > 0 ? preferred : pool, random);
  if (!picked) return null;

  const affinity = providerSessionAffinity;
  const choice = { providerId: picked.id, updatedAt: now };
  await db
    .insert(affinity)
    .values({ agentKind: kind, sessionId, tier: tier ?? NO_TIER, ...choice })
    .onConflictDoUpdate({ target: [affinity.agentKind, affinity.sessionId, affinity.tier], set: choice });
  return toSelected(picked);
}

/** The provider that the session used last, if it is still eligible. */
async function findSticky(kind: ProviderPool, sessionId: string, tier: ProviderRow['tier']) {
  const affinity = providerSessionAffinity;
  const row = await db
    .select({ provider: agentProviders })
    .from(affinity)
    .innerJoin(agentProviders, eq(agentProviders.id, affinity.providerId))
    .where(and(eq(affinity.agentKind, kind), eq(affinity.sessionId, sessionId), eq(affinity.tier, tier ?? NO_TIER)))
    .get();
  const provider = row?.provider;
  return provider?.enabled && provider.scope === kind && (kind === 'inner' || provider.tier === tier) ? provider : null;
}

function weightedPick(rows: readonly ProviderRow[], random: () => number): ProviderRow | undefined {
  const weightOf = (row: ProviderRow) => Math.max(1, row.weight);
  let remainder = random() * rows.reduce((total, row) => total + weightOf(row), 0);
  for (const row of rows) {
    remainder -= weightOf(row);
    if (remainder < 0) return row;
  }
  return rows.at(-1);
}

/** Selects a provider that the gateway could also do without, so a failure counts as none. */
export async function trySelectForProxy(
  request: ProviderRequest,
  options?: SelectionOptions,
): Promise<ProxyProvider | null> {
  try {
    const selected = await selectProviderForSession(request, options);
    return selected && (await getProviderForProxy(selected.id));
  } catch (error) {
    debug('provider selection failed', { ...request, error: String(error) });
    return null;
  }
}

/**
 * Resolves the provider that a token is bound to; null if it no longer exists. One that was disabled in mid-turn is
 * replaced from its pool, or keeps serving if the turn has nowhere else to go.
 */
export async function resolveProxyProviderWithFailover(
  { providerId, sessionId }: { readonly providerId: string; readonly sessionId: string },
  options?: SelectionOptions,
): Promise<ProviderResolution | null> {
  const bound = await getProvider(providerId);
  if (!bound) return null;
  const { enabled, scope: kind, tier, model: boundModel } = bound;
  const replacement = enabled ? null : await trySelectForProxy({ kind, sessionId, tier }, options);
  return replacement && replacement.id !== providerId
    ? { provider: replacement, boundModel, failedOverTo: replacement.id }
    : { provider: await toProxyProvider(bound), boundModel, failedOverTo: null };
}
