// Row-level access control, the first step of all six collection operations.
import { type SQL, sql } from 'drizzle-orm';
import { ownField } from '#base/records.ts';
import type { Db } from '#infra/db/handle.ts';
import { ExpectedError } from '#infra/errors.ts';
import { getCollectionDb } from '#modules/apps/collections/collection-db.ts';
import type { Collection } from '#modules/apps/collections/registry.ts';
import {
  assigneeMatchSql,
  collectionTable,
  ensureOwnerKeyColumn,
  viewerOwnerKey,
} from '#modules/apps/collections/store.ts';
import { resolveAccessContext } from '#modules/apps/members/access-resolution.ts';
import {
  type AccessContext,
  assigneeFallback,
  type CollectionAction,
  collectionSubject,
  describeSubject,
  subjectAllows,
} from '#platform/dsl/access/access.ts';
import type { OperationContext } from '#platform/operations/operation.ts';

interface AccessRule {
  readonly action: CollectionAction;
  /** A caller denied by the rules can still access the rows assigned to them. */
  readonly allowAssignee?: true;
  /** May access all viewers' partitions of a per-user collection, if the app's rules allow it. */
  readonly allOwners?: true;
  /** Without a viewer, a per-user collection reads as empty instead of throwing. */
  readonly emptyWithoutViewer?: true;
}

const ACCESS = {
  query: { action: 'read', allowAssignee: true, allOwners: true, emptyWithoutViewer: true },
  aggregate: { action: 'read', allowAssignee: true, allOwners: true, emptyWithoutViewer: true },
  insert: { action: 'create' },
  update: { action: 'update', allowAssignee: true, allOwners: true },
  increment: { action: 'update', allowAssignee: true },
  delete: { action: 'delete', allOwners: true },
} satisfies Record<string, AccessRule>;

/** The rows of a collection that one call may access. */
export interface RowAccess {
  readonly db: Db;
  readonly collectionId: string;
  readonly table: SQL;
  /** The caller's partition. Absent for shared collections and for `allOwners` calls. */
  readonly ownerKey?: string | undefined;
  readonly allOwners: boolean;
  /** Conditions added to the call's own filter. */
  readonly limits: readonly SQL[];
  /** Throws if a caller who only has access as the assignee tries to change the assignment. */
  assertAssigneeFieldUntouched(fields: readonly string[]): void;
}

/** Checks the call against the app's rules. Returns undefined if the caller can't have any rows. */
export async function openCollection(
  operation: keyof typeof ACCESS,
  collection: Collection,
  context: OperationContext,
  allOwnersAsked = false,
): Promise<RowAccess | undefined> {
  const rule: AccessRule = ACCESS[operation];
  const access = context.access ?? (await resolveAccessContext(context));
  const assigneeField = collectionRowGate(collection, rule, access, context);
  const allOwners = rule.allOwners === true && allOwnersAsked && allowAllOwners(collection, access, context);
  const { viewer } = context;

  let ownerKey: string | undefined;
  if (collection.scope === 'user' && !allOwners) {
    if (!viewer && rule.emptyWithoutViewer) return undefined;
    ownerKey = requirePerUserKey(collection, context);
  }

  const limits: SQL[] = [];
  if (ownerKey !== undefined) limits.push(sql`owner_key = ${ownerKey}`);
  if (assigneeField !== null && viewer) limits.push(assigneeMatchSql(assigneeField, viewer.id));
  const db = await getCollectionDb(context.appId);
  // Only legacy tables lack the column. If adding it fails, the query itself reports the error.
  if (collection.scope === 'user') await ensureOwnerKeyColumn(db, collection.id).catch(() => undefined);
  return {
    db,
    collectionId: collection.id,
    table: sql.raw(collectionTable(collection.id)),
    ownerKey,
    allOwners,
    limits,
    assertAssigneeFieldUntouched(fields) {
      if (assigneeField === null || !fields.includes(assigneeField)) return;
      const message = `permission denied: you can update the '${collection.name}' rows assigned to you, but not their '${assigneeField}' field (the assignment)`;
      throw new ExpectedError(message, 'assignee_field_locked');
    },
  };
}

/** Returns the assignee field if the caller only has access through an assignment, otherwise null. */
function collectionRowGate(
  { name, scope, writes }: Collection,
  { action, allowAssignee }: AccessRule,
  access: AccessContext,
  { viewer }: OperationContext,
): string | null {
  const subject = collectionSubject(access.policy, name, action, scope === 'user' ? null : writes);
  if (access.elevated || subjectAllows(subject, access)) return null;
  const assigneeField =
    allowAssignee && viewer?.kind === 'user' ? assigneeFallback(access.policy, name, action, scope) : null;
  if (assigneeField !== null) return assigneeField;
  if (ownField(access.policy.collections, name)?.[action] === undefined) {
    const message = `collection '${name}' is owner-write-only (writes:"owner"): only the app author or a scheduled task may write it`;
    throw new ExpectedError(message, 'collection_owner_write_only');
  }
  throw denied(`'${action}' on collection '${name}' is limited to ${describeSubject(subject)}`);
}

const denied = (reason: string) => new ExpectedError(`permission denied: ${reason}`, 'collection_access_denied');

function allowAllOwners({ name, scope }: Collection, access: AccessContext, context: OperationContext): boolean {
  if (scope !== 'user') return false;
  if (!context.viewer || context.scheduled) {
    const message = `allOwners on '${name}' needs a signed-in viewer — scheduled and headless runs can't read every user's rows`;
    throw new ExpectedError(message, 'all_owners_requires_viewer');
  }
  const subject = ownField(access.policy.collections, name)?.allOwners;
  if (subject === undefined) {
    const message = `allOwners is not enabled for collection '${name}' — declare access.collections.${name}.allOwners with the roles allowed to see every user's rows`;
    throw new ExpectedError(message, 'all_owners_not_declared');
  }
  if (access.elevated || subjectAllows(subject, access)) return true;
  throw denied(`allOwners on '${name}' is limited to ${describeSubject(subject)}`);
}

function requirePerUserKey({ name }: Collection, { viewer }: OperationContext): string {
  if (viewer) return viewerOwnerKey(viewer);
  const message = `collection '${name}' is per-user (scope:"user") and this dispatch has no viewer identity — scheduled tasks and headless runs cannot write per-user collections`;
  throw new ExpectedError(message, 'per_user_requires_viewer');
}
