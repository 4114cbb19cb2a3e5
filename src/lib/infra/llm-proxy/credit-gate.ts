// Connects the credit meter to the service: a gate before a turn starts, and the debit after each of its calls.
import { getServerDistinctId, safeCapture } from '#modules/analytics/capture.ts';
import { type Metering, resolveMetering } from '#modules/credits/config.ts';
import { pickInnerTier } from '#modules/credits/daily-quota.ts';
import { type CreditOwner, debug, PUBLIC_POOL } from '#modules/credits/ledger.ts';
import { tierForModel } from '#modules/credits/meter.ts';
import { bucketPlan, type Charge, chargeTurn, preflightTurn, type Turn } from '#modules/credits/turns.ts';
import { MICRO_CREDITS_PER_CREDIT, type ModelTier } from '#rarezaz/shared/cloud.ts';
import type { AgentLlmTokenScope, MeterContext } from './tokens/tokens.ts';
import type { ProviderCall } from './usage/provider-usage.ts';

export interface GatedTurn extends Omit<Turn, 'owner'> {
  /** Where the turn started, for analytics. */
  readonly surface: string;
  readonly appId: string;
}

export interface DebitOptions {
  /** The model that served the call. By default it is the turn's. */
  readonly model?: string;
  /** "cheapest" is the cheapest tier that has tokens left. */
  readonly tier?: 'of-turn' | 'of-model' | 'cheapest';
  readonly now?: Date;
}

const OUT_OF_CREDITS = {
  error:
    'Your daily token quota and credits are both exhausted. Top up or wait for your daily quota window to refresh (24h from first use).',
  code: 'insufficient_credits',
  requiresLogin: false,
};

const CREDIT_REFUSALS: Record<CreditOwner['kind'] | 'creator', typeof OUT_OF_CREDITS> = {
  user: OUT_OF_CREDITS,
  guest: OUT_OF_CREDITS,
  public: {
    error: 'The shared free quota for anonymous use is exhausted. Please register or log in to continue.',
    code: 'public_quota_exhausted',
    requiresLogin: true,
  },
  creator: {
    error:
      'The creator of this app is sponsoring its usage and has run out of credits. Please contact the author or try again later.',
    code: 'creator_quota_exhausted',
    requiresLogin: false,
  },
};

/** Returns null if the turn may start, otherwise the 402 reply that says why not. */
export async function creditPreflightResponse(
  owner: CreditOwner,
  { surface, appId, ...turn }: GatedTurn,
): Promise<Response | null> {
  const sponsored = turn.sponsored === true;
  const { ok, creditBalanceMicro, tierRemaining, modelTier } = await preflightTurn({ ...turn, owner, sponsored });
  if (ok) return null;
  const balance = creditBalanceMicro / MICRO_CREDITS_PER_CREDIT;
  debug('preflight blocked → 402', { owner, balance, tierRemaining, sponsored, modelTier });
  const isUser = owner.kind === 'user';
  safeCapture({
    distinctId: getServerDistinctId(isUser ? owner.id : undefined),
    event: 'credits_exhausted',
    properties: {
      surface,
      appId,
      ownerKind: owner.kind,
      sponsored,
      wasSponsoredCreator: sponsored && isUser,
      balance,
      tierRemaining,
      modelTier,
    },
  });
  return Response.json({ ...CREDIT_REFUSALS[sponsored ? 'creator' : owner.kind], balance }, { status: 402 });
}

/** All public payers share one pool, whatever id they were given. */
export const ownerFromContext = ({ ownerKind, ownerId }: Pick<MeterContext, 'ownerKind' | 'ownerId'>): CreditOwner =>
  ownerKind === 'public' ? PUBLIC_POOL : { kind: 'user', id: ownerId };

/** Charges a finished call to the token's payer. Never throws. */
export function debitProxyUsage(
  context: MeterContext,
  { appId, sessionId }: Pick<AgentLlmTokenScope, 'appId' | 'sessionId'>,
  { providerId, usage, pricing }: ProviderCall,
  { model, tier = 'of-turn', now = new Date() }: DebitOptions = {},
): Promise<void> {
  const { reason, planCode, sponsored, viewerKind, viewerId, modelTier, conversationTurnId } = context;
  const charge: Charge = {
    owner: ownerFromContext(context),
    reason,
    model: model || context.model,
    providerId,
    appId,
    sessionId,
    viewer: viewerKind && viewerId ? { kind: viewerKind, id: viewerId } : undefined,
    sponsored,
    planCode,
    modelTier,
    conversationTurnId,
    rawUsage: {
      input_tokens: usage.inputTokens,
      output_tokens: usage.outputTokens,
      cache_read_input_tokens: usage.cacheReadTokens,
      cache_creation_input_tokens: usage.cacheWriteTokens,
    },
    realCostPricing: pricing,
  };
  return creditDebit(charge, tier, now);
}

/** A failed charge is only logged, because the reply has already gone out. */
async function creditDebit(charge: Charge, tier: DebitOptions['tier'], now: Date): Promise<void> {
  try {
    const metering = await resolveMetering({ now });
    await chargeTurn({ ...charge, modelTier: await tierOf(charge, tier, metering) }, metering);
  } catch (error) {
    console.error('[credits] debit failed:', error);
  }
}

/** Without a tier, `chargeTurn` takes the cheapest for an inner turn, otherwise the model's. */
async function tierOf(charge: Charge, tier: DebitOptions['tier'], metering: Metering): Promise<ModelTier | undefined> {
  if (tier === 'of-turn') return charge.modelTier;
  if (tier === 'cheapest') return pickInnerTier(charge.owner, bucketPlan(charge), metering);
  // An inner turn that was started at "pro" pays for what it gets.
  return charge.modelTier === 'pro' ? tierForModel(charge.model, metering.config.modelTierOverrides) : undefined;
}
