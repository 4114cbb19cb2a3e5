// A model call drains the daily bucket of its tier first; what the bucket can't cover spills over to credits.
import { randomUUID } from 'node:crypto';
import { atomicWrite } from '#infra/db/db.ts';
import type { ModelTier } from '#rarezaz/shared/cloud.ts';
import { debit, ensureBalanceMicro, prepareDebit } from './balances.ts';
import { type Metering, reserveMicro, resolveMetering } from './config.ts';
import { pickInnerTier, quotaStatements, tokensLeft } from './daily-quota.ts';
import { type CallDetails, type CreditOwner, type LedgerReason, ledgerInsert } from './ledger.ts';
import { meterByTier, meterQuotaTokens, tierForModel } from './meter.ts';
import { type PricingModel, pricingCostMicroUsd } from './pricing.ts';

export interface Turn {
  readonly owner: CreditOwner;
  readonly reason: LedgerReason;
  readonly model: string;
  readonly planCode?: string | null | undefined;
  /** The owner is an app's author who pays for its viewers. */
  readonly sponsored?: boolean | undefined;
  readonly modelTier?: ModelTier | undefined;
}

export interface PreflightResult {
  readonly ok: boolean;
  readonly source: 'tier' | 'credit';
  readonly tierRemaining: number;
  readonly creditBalanceMicro: number;
  readonly ownerKind: CreditOwner['kind'];
  readonly modelTier: ModelTier;
}

export type Charge = Turn &
  Omit<CallDetails, 'costMicroUsd' | 'turnId'> & {
    readonly rawUsage: unknown;
    /** The serving provider's price list, in US dollars. */
    readonly realCostPricing?: PricingModel;
  };

export interface ChargeResult {
  readonly turnId: string;
  readonly quotaTokens: number;
  readonly creditsMicro: number;
  readonly modelTier: ModelTier;
}

/** The plan whose daily buckets a call may use. Sponsored calls are paid in credits only. */
export const bucketPlan = ({ sponsored, planCode }: Pick<Turn, 'sponsored' | 'planCode'>): string | null =>
  (!sponsored && planCode) || null;

/** Whether a call may start. Nothing is reserved: a call that starts is charged in full, even into the negative. */
export async function preflightTurn(turn: Turn, overrides?: Partial<Metering>): Promise<PreflightResult> {
  const metering = await resolveMetering(overrides);
  const { owner, reason, model } = turn;
  const plan = bucketPlan(turn);
  const creditBalanceMicro = await ensureBalanceMicro(owner, metering);
  const modelTier =
    turn.modelTier ??
    (reason === 'inner' && owner.kind === 'user' && plan
      ? await pickInnerTier(owner, plan, metering)
      : tierForModel(model, metering.config.modelTierOverrides));
  const tierRemaining = await tokensLeft(owner, plan, modelTier, metering);
  return {
    ok: tierRemaining > 0 || creditBalanceMicro > reserveMicro(metering.config),
    source: tierRemaining > 0 ? 'tier' : 'credit',
    tierRemaining,
    creditBalanceMicro,
    ownerKind: owner.kind,
    modelTier,
  };
}

/** Charges a finished call. Returns null if it used nothing or cost nothing. */
export async function chargeTurn(charge: Charge, overrides?: Partial<Metering>): Promise<ChargeResult | null> {
  const metering = await resolveMetering(overrides);
  const { config, now } = metering;
  const { rawUsage, realCostPricing, sponsored, planCode, ...details } = charge;
  const { owner, reason, model } = details;
  const plan = bucketPlan({ sponsored, planCode });
  const modelTier =
    charge.modelTier ??
    (reason === 'inner' ? await pickInnerTier(owner, plan, metering) : tierForModel(model, config.modelTierOverrides));

  const { usage, creditsMicro: fullPrice } = meterByTier(rawUsage, modelTier, config.tierRates, config.markup);
  const tokens = meterQuotaTokens(usage);
  if (tokens <= 0 && fullPrice <= 0) return null;
  const turnId = randomUUID();
  const costMicroUsd = realCostPricing && pricingCostMicroUsd(usage, realCostPricing);
  const call = { ...details, modelTier, turnId, costMicroUsd };

  if (reason === 'ulvo') {
    await atomicWrite(handle => [ledgerInsert(handle, { ...call, ...usage, creditsMicro: 0 }, now)]);
    return { turnId, quotaTokens: 0, creditsMicro: 0, modelTier };
  }

  const quotaTokens = Math.min(await tokensLeft(owner, plan, modelTier, metering), tokens);
  if (quotaTokens <= 0) {
    const debited = await debit({ ...call, rawUsage }, metering);
    return debited && { turnId, quotaTokens: 0, creditsMicro: debited.creditsMicro, modelTier };
  }

  const spilled = Math.round((fullPrice * (tokens - quotaTokens)) / tokens);
  // Exactly one of a call's rows carries its real cost, so that summing the ledger counts it once.
  const quotaCall = spilled > 0 ? { ...call, costMicroUsd: undefined } : call;
  const credits =
    spilled > 0 ? await prepareDebit({ ...call, rawUsage, creditsMicroOverride: spilled }, metering) : null;
  await atomicWrite(handle => [
    ...quotaStatements(handle, quotaCall, usage, quotaTokens, now),
    ...(credits?.statements(handle) ?? []),
  ]);
  return { turnId, quotaTokens, creditsMicro: spilled, modelTier };
}
