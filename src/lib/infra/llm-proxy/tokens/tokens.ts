// The gateway's only credential: a short-lived token, bound to one turn's provider and payer. Only its hash is stored.
import { randomBytes, randomUUID } from 'node:crypto';
import { and, eq, gte, isNull, lt, or, sql } from 'drizzle-orm';
import { addMs, MINUTE_MS } from '#base/durations.ts';
import { db } from '#infra/db/db.ts';
import { agentLlmTokens as tokens } from '#infra/db/schema.ts';
import { redact } from '#infra/debug.ts';
import { sha256Hex as hashToken } from '#infra/sha256.ts';
import type { CreditOwner, LedgerReason } from '#modules/credits/ledger.ts';
import type { ModelTier } from '#rarezaz/shared/cloud.ts';
import { debug } from '../providers/debug.ts';
import type { ProviderPool } from '../providers/providers.ts';

/** Who pays for a token's calls. It is fixed at minting, so the token's holder can't change it. */
export interface MeterContext {
  readonly reason: LedgerReason;
  readonly ownerKind: 'user' | 'public';
  readonly ownerId: string;
  /** The model that the turn was started with. */
  readonly model: string;
  readonly planCode: string | null;
  readonly sponsored: boolean;
  readonly viewerKind?: CreditOwner['kind'];
  readonly viewerId?: string;
  readonly modelTier?: ModelTier;
  readonly conversationTurnId?: string;
}

export interface AgentLlmTokenScope {
  readonly agentKind: ProviderPool;
  /** The session key of the provider affinity. */
  readonly sessionId: string;
  readonly appId: string;
  readonly agentName: string;
  /** Null only in rows from before tokens were bound to a provider. */
  readonly providerId: string | null;
  /** Null for no budget. */
  readonly maxRequests: number | null;
  /** Null if nobody is debited. */
  readonly meterContext: MeterContext | null;
}

type Rejection = 'unknown' | 'expired' | 'over_quota';

export type TokenConsumeResult =
  { readonly status: 'ok'; readonly scope: AgentLlmTokenScope } | { readonly status: Rejection };

const TOKEN_LENGTH = 64;
const AGENT_LLM_TOKEN_TTL_MS = 15 * MINUTE_MS;
/** A use renews the token once less than this is left. */
const AGENT_LLM_TOKEN_SLIDE_THRESHOLD_MS = AGENT_LLM_TOKEN_TTL_MS / 2;

const rowOf = (token: string) => eq(tokens.tokenHash, hashToken(token));

export async function mintAgentLlmToken(scope: AgentLlmTokenScope, now = new Date()): Promise<{ token: string }> {
  const token = randomBytes(TOKEN_LENGTH / 2).toString('hex');
  const expiresAt = addMs(now, AGENT_LLM_TOKEN_TTL_MS);
  await db
    .insert(tokens)
    .values({ ...scope, id: randomUUID(), tokenHash: hashToken(token), expiresAt, createdAt: now });
  const { meterContext: _, ...logged } = scope;
  debug('token minted', { token: redact(token), ...logged, ttlMs: AGENT_LLM_TOKEN_TTL_MS });
  return { token };
}

/** Spends one request of the token. Checking and counting are one statement, so a race can't overspend the budget. */
export async function consumeAgentLlmToken(token: string, now = new Date()): Promise<TokenConsumeResult> {
  if (token.length !== TOKEN_LENGTH) {
    debug('token rejected: malformed', { token: redact(token), length: token.length });
    return { status: 'unknown' };
  }
  const { agentKind, sessionId, appId, agentName, providerId, maxRequests, meterContext } = tokens;
  const { usedRequests, expiresAt } = tokens;
  const needsRenewal = lt(expiresAt, addMs(now, AGENT_LLM_TOKEN_SLIDE_THRESHOLD_MS));
  const [scope] = await db
    .update(tokens)
    .set({
      usedRequests: sql`${usedRequests} + 1`,
      expiresAt: sql`case when ${needsRenewal} then ${now.getTime() + AGENT_LLM_TOKEN_TTL_MS} else ${expiresAt} end`,
    })
    .where(and(rowOf(token), gte(expiresAt, now), or(isNull(maxRequests), lt(usedRequests, maxRequests))))
    .returning({ agentKind, sessionId, appId, agentName, providerId, maxRequests, meterContext });
  return scope ? { status: 'ok', scope: scope as AgentLlmTokenScope } : { status: await explainRejection(token, now) };
}

async function explainRejection(token: string, now: Date): Promise<Rejection> {
  const row = await db.select().from(tokens).where(rowOf(token)).get();
  const logged = { token: redact(token) };
  if (!row) {
    debug('token rejected: unknown', logged);
    return 'unknown';
  }
  if (row.expiresAt < now) {
    debug('token rejected: expired', logged);
    void releaseAgentLlmToken(token);
    return 'expired';
  }
  debug('token rejected: over quota', { ...logged, used: row.usedRequests, max: row.maxRequests });
  return 'over_quota';
}

export async function rebindAgentLlmTokenProvider(token: string, providerId: string): Promise<void> {
  if (token.length !== TOKEN_LENGTH) return;
  await db.update(tokens).set({ providerId }).where(rowOf(token));
  debug('token re-bound to provider', { token: redact(token), providerId });
}

export async function revokeAgentLlmToken(token: string): Promise<void> {
  if (token === '') return;
  await db.delete(tokens).where(rowOf(token));
  debug('token revoked', { token: redact(token) });
}

/** Revokes a token, best effort: one that stays behind still expires. */
export const releaseAgentLlmToken = (token: string): Promise<void> =>
  revokeAgentLlmToken(token).catch(error => debug('token revocation failed', String(error)));
