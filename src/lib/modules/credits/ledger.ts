// Invariant: an owner's balance equals the sum of their ledger rows. Every movement changes the balance and writes its
// row in one transaction, with relative or conditional updates, so server processes need no other coordination.
import { randomUUID } from 'node:crypto';
import { and, eq, type SQL, sql } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import type { Db, Statement } from '#infra/db/handle.ts';
import { insertWhere, type RowOf } from '#infra/db/insert-where.ts';
import { creditBalances, type creditGrants, creditLedger } from '#infra/db/schema.ts';
import { makeDebug } from '#infra/debug.ts';

type LedgerRow = typeof creditLedger.$inferSelect;

export interface CreditOwner {
  readonly kind: LedgerRow['ownerKind'];
  readonly id: string;
}

export type LedgerReason = LedgerRow['reason'];

/** What a ledger row records about a model call, besides its usage and amounts. */
export interface CallDetails {
  readonly owner: CreditOwner;
  readonly reason: LedgerReason;
  readonly model?: string | undefined;
  readonly providerId?: string | undefined;
  readonly appId?: string | undefined;
  readonly sessionId?: string | undefined;
  /** Who a sponsored call was made for. */
  readonly viewer?: CreditOwner | undefined;
  readonly modelTier?: NonNullable<LedgerRow['modelTier']> | undefined;
  readonly costMicroUsd?: number | undefined;
  /** Groups the rows of one call, of which there are at most two. */
  readonly turnId?: string | undefined;
  /** Groups all calls of one conversational turn. */
  readonly conversationTurnId?: string | undefined;
}

type LedgerEntry = CallDetails & Omit<RowOf<typeof creditLedger>, 'id' | 'ownerKind' | 'ownerId' | 'createdAt'>;

const PUBLIC_POOL_ID = 'global';
/** The payer for all signed-out visitors. */
export const PUBLIC_POOL: CreditOwner = { kind: 'public', id: PUBLIC_POOL_ID };

export const debug = makeDebug('credits');

export const ownedBy = (
  table: typeof creditBalances | typeof creditGrants | typeof creditLedger,
  owner: CreditOwner,
): SQL => sql`${and(eq(table.ownerKind, owner.kind), eq(table.ownerId, owner.id))}`;

/** Builds the insert of a ledger row, which takes effect only if `condition` holds. */
export function ledgerInsert(handle: Db, entry: LedgerEntry, now: Date, condition: SQL = sql`true`): Statement {
  const { owner, viewer, ...columns } = entry;
  const parties = { ownerKind: owner.kind, ownerId: owner.id, viewerKind: viewer?.kind, viewerId: viewer?.id };
  return insertWhere(handle, creditLedger, { ...columns, ...parties, id: randomUUID(), createdAt: now }, condition);
}

/** Builds the update that adds a signed amount to a balance. */
export const balanceUpdate = (handle: Db, owner: CreditOwner, deltaMicro: number, now: Date, condition?: SQL) =>
  handle
    .update(creditBalances)
    .set({ balanceMicro: sql`${creditBalances.balanceMicro} + ${deltaMicro}`, updatedAt: now })
    .where(and(ownedBy(creditBalances, owner), condition));

/** The owner's balance at the moment when the enclosing statement runs. */
export const storedBalance = (owner: CreditOwner): SQL =>
  sql`(select ${creditBalances.balanceMicro} from ${creditBalances} where ${ownedBy(creditBalances, owner)})`;

export const readBalanceRow = async (owner: CreditOwner) =>
  db.select().from(creditBalances).where(ownedBy(creditBalances, owner)).get();

export const readBalanceMicro = async (owner: CreditOwner): Promise<number> =>
  (await readBalanceRow(owner))?.balanceMicro ?? 0;
