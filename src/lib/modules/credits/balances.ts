// Credit balances. Nothing runs on a timer: due refills and expiries are settled when a balance is next read.
import { and, isNull, lte, ne, or, sql } from 'drizzle-orm';
import { addMs, DAY_MS } from '#base/durations.ts';
import { atomicWrite } from '#infra/db/db.ts';
import type { Db, Statement } from '#infra/db/handle.ts';
import { PREVIOUS_APPLIED } from '#infra/db/insert-where.ts';
import { creditBalances } from '#infra/db/schema.ts';
import { type CreditsConfig, type Metering, resolveMetering } from './config.ts';
import { grantStatements, maybeSettleExpiredGrants } from './grants.ts';
import {
  balanceUpdate,
  type CallDetails,
  type CreditOwner,
  debug,
  ledgerInsert,
  ownedBy,
  PUBLIC_POOL,
  readBalanceMicro,
  readBalanceRow,
  storedBalance,
} from './ledger.ts';
import { creditsToMicro, meter, meterByTier } from './meter.ts';

export interface Debit extends CallDetails {
  readonly rawUsage: unknown;
  /** Charged instead of the metered amount. */
  readonly creditsMicroOverride?: number;
}

const seedMicroFor = (owner: CreditOwner, config: CreditsConfig): number =>
  creditsToMicro(owner.kind === 'public' ? config.publicPoolCredits : config.signupGrantCredits);

const nextPoolResetAt = (now: Date): Date => addMs(now, DAY_MS);

/** The owner's current balance. Opens it on first use, and settles a due refill or expiry first. */
export async function ensureBalanceMicro(owner: CreditOwner, overrides?: Partial<Metering>): Promise<number> {
  const { config, now } = await resolveMetering(overrides);
  const row = await readBalanceRow(owner);
  if (!row) {
    await atomicWrite(handle => openingStatements(handle, owner, { config, now }));
  } else if (owner.kind === 'public' && (row.dailyResetAt === null || row.dailyResetAt <= now)) {
    await applyPublicPoolReset({ targetMicro: seedMicroFor(owner, config), now, mode: 'stale' });
  } else if (row.earliestGrantExpiresAt !== null && row.earliestGrantExpiresAt <= now) {
    await maybeSettleExpiredGrants(owner, now);
  } else {
    return row.balanceMicro;
  }
  return readBalanceMicro(owner);
}

/** Of concurrent first calls, only the one whose insert takes effect seeds the balance. */
function openingStatements(handle: Db, owner: CreditOwner, { config, now }: Metering): Statement[] {
  const seed = seedMicroFor(owner, config);
  const open = handle
    .insert(creditBalances)
    .values({
      ownerKind: owner.kind,
      ownerId: owner.id,
      balanceMicro: owner.kind === 'user' ? 0 : seed,
      dailyResetAt: owner.kind === 'public' ? nextPoolResetAt(now) : null,
      updatedAt: now,
    })
    .onConflictDoNothing();
  if (seed === 0) return [open];
  if (owner.kind !== 'user') {
    const entry = { owner, reason: 'public-seed', creditsMicro: seed, balanceAfterMicro: seed } as const;
    return [open, ledgerInsert(handle, entry, now, PREVIOUS_APPLIED)];
  }
  const expiresAt = addMs(now, config.signupGrantExpiryDays * DAY_MS);
  const welcome = { owner, amountMicro: seed, expiresAt, source: 'welcome', reason: 'signup' } as const;
  return [open, ...grantStatements(handle, welcome, now, PREVIOUS_APPLIED)];
}

interface PoolReset {
  readonly targetMicro: number;
  readonly now: Date;
  /** "stale" resets only a pool whose window is over; "force" resets it regardless. */
  readonly mode: 'stale' | 'force';
}

/** Sets the public pool to its allowance and restarts its window. Returns null if no reset was due. */
export async function applyPublicPoolReset({ targetMicro, now, mode }: PoolReset): Promise<number | null> {
  const { dailyResetAt, balanceMicro } = creditBalances;
  const isStale = or(isNull(dailyResetAt), lte(dailyResetAt, now));
  const due = and(ownedBy(creditBalances, PUBLIC_POOL), mode === 'stale' ? isStale : undefined);
  const creditsMicro = sql`${targetMicro} - ${storedBalance(PUBLIC_POOL)}`;
  const [, reset] = await atomicWrite(handle => [
    // The ledger row comes first, while the old balance is still stored.
    ledgerInsert(
      handle,
      { owner: PUBLIC_POOL, reason: 'public-seed', creditsMicro, balanceAfterMicro: targetMicro },
      now,
      sql`exists (select 1 from ${creditBalances} where ${and(due, ne(balanceMicro, targetMicro))})`,
    ),
    handle
      .update(creditBalances)
      .set({ balanceMicro: targetMicro, dailyResetAt: nextPoolResetAt(now), updatedAt: now })
      .where(due),
  ]);
  if (!reset) return null;
  debug('public pool reset', { targetMicro, mode });
  return targetMicro;
}

interface PreparedDebit {
  readonly creditsMicro: number;
  statements(handle: Db): Statement[];
}

/** Charges a call to the balance, which may go negative. Returns null if the call costs nothing. */
export async function debit(
  call: Debit,
  overrides?: Partial<Metering>,
): Promise<{ creditsMicro: number; balanceAfterMicro: number } | null> {
  const prepared = await prepareDebit(call, await resolveMetering(overrides));
  if (!prepared) return null;
  const { creditsMicro, statements } = prepared;
  await atomicWrite(statements);
  const { owner, reason } = call;
  const result = { creditsMicro, balanceAfterMicro: await readBalanceMicro(owner) };
  debug('debit applied', { owner, reason, ...result });
  return result;
}

/** The statements that charge a call, for a transaction that may hold others. Null if the call costs nothing. */
export async function prepareDebit(
  { rawUsage, creditsMicroOverride, ...call }: Debit,
  { config, now }: Metering,
): Promise<PreparedDebit | null> {
  const { owner, reason, model, modelTier } = call;
  const metered = modelTier
    ? meterByTier(rawUsage, modelTier, config.tierRates, config.markup)
    : meter(rawUsage, model, config);
  const creditsMicro = Math.round(creditsMicroOverride ?? metered.creditsMicro);
  if (!(creditsMicro > 0)) {
    debug('debit skipped: zero cost', { owner, reason });
    return null;
  }
  await ensureBalanceMicro(owner, { config, now });
  const entry = { ...call, ...metered.usage, creditsMicro: -creditsMicro, balanceAfterMicro: storedBalance(owner) };
  return {
    creditsMicro,
    statements: handle => [balanceUpdate(handle, owner, -creditsMicro, now), ledgerInsert(handle, entry, now)],
  };
}
