// Credits that expire. The part of a grant that wasn't spent during its lifetime is clawed back from the balance.
import { randomUUID } from 'node:crypto';
import { and, asc, eq, gt, isNull, lt, lte, min, type SQL, sql, sum } from 'drizzle-orm';
import { clamp } from '#base/clamp.ts';
import { atomicWrite, db } from '#infra/db/db.ts';
import type { Db, Statement } from '#infra/db/handle.ts';
import { insertWhere, PREVIOUS_APPLIED } from '#infra/db/insert-where.ts';
import { creditBalances, creditGrants, creditLedger } from '#infra/db/schema.ts';
import {
  balanceUpdate,
  type CreditOwner,
  debug,
  type LedgerReason,
  ledgerInsert,
  ownedBy,
  readBalanceMicro,
  storedBalance,
} from './ledger.ts';

type GrantRow = typeof creditGrants.$inferSelect;

/**
 * `source` is stored on the grant row, while `reason` and `viewer` go only to the ledger row.
 * `grantStatements` neither rounds nor checks the amount; `grantExpiringCredits` does both first.
 */
export interface Grant {
  readonly owner: CreditOwner;
  readonly amountMicro: number;
  readonly expiresAt: Date;
  readonly source: GrantRow['source'];
  readonly reason: LedgerReason;
  readonly grantId?: string;
  readonly referralId?: string;
  readonly viewer?: CreditOwner;
}

/**
 * The two amounts add up to less than the grant when the balance is too low to give back the whole
 * unspent part.
 */
export interface Settlement {
  readonly grantId: string;
  readonly consumedMicro: number;
  readonly clawbackMicro: number;
}

export async function grantExpiringCredits(
  grant: Grant,
  now = new Date(),
): Promise<{ grantId: string; balanceAfterMicro: number }> {
  // The id is chosen here because `grantStatements` would otherwise make up its own, which the
  // caller would never learn.
  const { owner, source, grantId = randomUUID() } = grant;
  const amountMicro = Math.round(grant.amountMicro);
  // Rounding comes first, so 0.4 becomes 0 and is refused; the negated test also refuses NaN.
  if (!(amountMicro > 0)) throw new Error('grantExpiringCredits: amountMicro must be positive');
  const [credited] = await atomicWrite(handle => grantStatements(handle, { ...grant, grantId, amountMicro }, now));
  // The inserts depend on the balance update, so no grant or ledger row exists when this throws.
  if (!credited) throw new Error('grantExpiringCredits: balance row missing — call ensureBalanceMicro first');
  debug('expiring grant issued', { owner, grantId, source, amountMicro });
  return { grantId, balanceAfterMicro: await readBalanceMicro(owner) };
}

/** The statements that issue a grant. None takes effect unless the balance row exists and `condition` holds. */
export function grantStatements(handle: Db, grant: Grant, now: Date, condition?: SQL): Statement[] {
  const { owner, amountMicro, expiresAt, source, referralId, reason, viewer, grantId: id = randomUUID() } = grant;
  const row = { id, ownerKind: owner.kind, ownerId: owner.id, source, amountMicro, expiresAt, referralId };
  const entry = { owner, reason, viewer, creditsMicro: amountMicro, balanceAfterMicro: storedBalance(owner) };
  // The balance update must come first: the inserts depend on its success, and the ledger row's
  // `storedBalance` subquery has to read the balance with the grant already included.
  return [
    balanceUpdate(handle, owner, amountMicro, now, condition),
    insertWhere(handle, creditGrants, { ...row, createdAt: now }, PREVIOUS_APPLIED),
    ledgerInsert(handle, entry, now, PREVIOUS_APPLIED),
    recomputeEarliestExpiry(handle, owner),
  ];
}

const unsettled = (owner: CreditOwner) => and(ownedBy(creditGrants, owner), isNull(creditGrants.settledAt));

/** The balance row caches the next expiry, so that a charge needn't read the grants. */
function recomputeEarliestExpiry(handle: Db, owner: CreditOwner): Statement {
  // Without unsettled grants `min` yields NULL, which clears the cached expiry.
  const earliest = sql`(select ${min(creditGrants.expiresAt)} from ${creditGrants} where ${unsettled(owner)})`;
  return handle.update(creditBalances).set({ earliestGrantExpiresAt: earliest }).where(ownedBy(creditBalances, owner));
}

/** Settles the owner's expired grants, oldest first. Returns those that this call settled. */
export async function maybeSettleExpiredGrants(owner: CreditOwner, now = new Date()): Promise<Settlement[]> {
  const due = await db
    .select()
    .from(creditGrants)
    .where(and(unsettled(owner), lte(creditGrants.expiresAt, now)))
    .orderBy(asc(creditGrants.expiresAt));
  const settlements: Settlement[] = [];
  for (const grant of due) {
    // One at a time, since each settlement must see the balance that the previous one left. With a
    // balance of 150 and two unspent grants of 100, the first claws back 100 and the second 50.
    const settlement = await settle(owner, grant, now);
    debug(settlement ? 'grant settled' : 'grant settle: lost claim race', settlement ?? { grantId: grant.id });
    if (settlement) settlements.push(settlement);
  }
  return settlements;
}

/**
 * Works out the amounts first, then claims the grant and applies them in one transaction. Returns
 * null if another call claimed the grant first.
 */
async function settle(owner: CreditOwner, grant: GrantRow, now: Date): Promise<Settlement | null> {
  const [spent, balance] = await Promise.all([
    spentInWindowMicro(owner, grant.createdAt, grant.expiresAt),
    readBalanceMicro(owner),
  ]);
  const { consumedMicro, clawbackMicro } = computeSettlement(grant.amountMicro, spent, balance);
  const clawBack = (handle: Db) => [
    balanceUpdate(handle, owner, -clawbackMicro, now, PREVIOUS_APPLIED),
    ledgerInsert(
      handle,
      { owner, reason: 'expire', creditsMicro: -clawbackMicro, balanceAfterMicro: storedBalance(owner) },
      now,
      PREVIOUS_APPLIED,
    ),
  ];
  // The claim goes first and matches only while `settleClaim` is null, so of two concurrent calls
  // one succeeds and the other's claw-back does nothing. A claw-back of zero is left out, which
  // avoids an empty ledger movement.
  const [claimed] = await atomicWrite(handle => [
    handle
      .update(creditGrants)
      .set({ settleClaim: randomUUID(), settledAt: now, consumedMicro, clawedBackMicro: clawbackMicro })
      .where(and(eq(creditGrants.id, grant.id), isNull(creditGrants.settleClaim))),
    ...(clawbackMicro > 0 ? clawBack(handle) : []),
    recomputeEarliestExpiry(handle, owner),
  ]);
  return claimed ? { grantId: grant.id, consumedMicro, clawbackMicro } : null;
}

/** A claw-back never overdraws the balance. */
function computeSettlement(amountMicro: number, spentMicro: number, balanceMicro: number) {
  // For a grant of 1000 with 300 spent and a balance of 500, 300 is consumed and 500 of the
  // unspent 700 is clawed back. A negative balance gives a claw-back of 0.
  const consumedMicro = Math.min(amountMicro, spentMicro);
  return { consumedMicro, clawbackMicro: clamp(balanceMicro, 0, amountMicro - consumedMicro) };
}

/** Everything taken from the balance after `from`, up to and including `to`. */
async function spentInWindowMicro(owner: CreditOwner, from: Date, to: Date): Promise<number> {
  const { bucket, creditsMicro, createdAt } = creditLedger;
  const spend = and(ownedBy(creditLedger, owner), eq(bucket, 'credit'), lt(creditsMicro, 0));
  const row = await db
    .select({ total: sum(creditsMicro) })
    .from(creditLedger)
    .where(and(spend, gt(createdAt, from), lte(createdAt, to)))
    .get();
  // `sum` returns a string, or null when no row matched.
  return Math.abs(Number(row?.total ?? 0));
}
