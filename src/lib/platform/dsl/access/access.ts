// Access control: the compiled form of a document's access rules, and the checks against it. Runs in the host and in
// pages, so nothing here reads a database or throws.

import { isPlainRecord, ownField, parseJson } from '#base/records.ts';
import type { AccessSubject, AppAccess, CollectionAccess } from '../document/access-schema.ts';

const SUBJECT_FIELDS = ['read', 'create', 'update', 'delete', 'allOwners'] as const;

export type CollectionAction = 'read' | 'create' | 'update' | 'delete';

export interface CompiledOperationAccess {
  readonly callers?: AccessSubject;
  readonly runAs?: 'app';
}

/** The stored form of a document's `access` block. Immutable, so dispatches share it. */
export interface CompiledAccessPolicy {
  readonly v: 1;
  readonly roles: readonly string[];
  readonly defaultRoles: readonly string[];
  readonly collections: Readonly<Record<string, Readonly<CollectionAccess>>>;
  readonly operations: Readonly<Record<string, CompiledOperationAccess>>;
  readonly pages: Readonly<Record<string, AccessSubject>>;
}

/** What a subject is checked against. */
export interface AccessStanding {
  /** The caller's effective role ids. */
  readonly roles: readonly string[];
  readonly isOwner: boolean;
  readonly signedIn: boolean;
  /** A system run, which every subject admits. */
  readonly bypass?: boolean;
}

/** The access of one caller for one dispatch. */
export interface AccessContext extends AccessStanding {
  readonly policy: CompiledAccessPolicy;
  /** Set by the executor of the app's own operations: the collection rules are skipped. */
  readonly elevated?: boolean;
}

/** What is known about a caller before the policy is applied. */
export interface ViewerAccessFacts {
  readonly isOwner: boolean;
  readonly signedIn: boolean;
  readonly memberRoles?: readonly string[] | undefined;
  /** The roles that the owner chose to act in. */
  readonly ownerRoles?: readonly string[] | null | undefined;
  readonly disabled?: boolean | undefined;
  readonly system?: boolean | undefined;
}

/** The policy of an app without rules: everybody may do everything that a collection's own `writes` allows. */
export const EMPTY_ACCESS_POLICY: CompiledAccessPolicy = Object.freeze({
  v: 1,
  roles: Object.freeze([]),
  defaultRoles: Object.freeze([]),
  collections: Object.freeze({}),
  operations: Object.freeze({}),
  pages: Object.freeze({}),
});

/** Valid assignee field names. The name is interpolated into SQL, so this prevents injection. */
export const ASSIGNEE_FIELD_RE = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;

const distinct = (ids: readonly string[]) => [...new Set(ids)];
const copySubject = (subject: AccessSubject): AccessSubject => (Array.isArray(subject) ? [...subject] : subject);
const validAssignee = (name: unknown) => (typeof name === 'string' && ASSIGNEE_FIELD_RE.test(name) ? name : undefined);

/** The fields of a rule that are present, with lists copied. */
export function pickSubjects<Field extends string>(
  rule: { readonly [F in Field]?: AccessSubject | undefined } | undefined,
  fields: readonly Field[],
): { [F in Field]?: AccessSubject } {
  const picked: { [F in Field]?: AccessSubject } = {};
  for (const field of fields) {
    const subject = rule?.[field];
    if (subject !== undefined) picked[field] = copySubject(subject);
  }
  return picked;
}

/** Compiles each rule of a map and drops those that come out empty. */
function compileRules<Rule, Compiled extends object>(
  rules: Readonly<Record<string, Rule>> | undefined,
  compile: (rule: Rule) => Compiled,
): Record<string, Compiled> {
  const compiled = Object.entries(rules ?? {}).map(([name, rule]) => [name, compile(rule)] as const);
  return Object.fromEntries(compiled.filter(([, rule]) => Object.keys(rule).length > 0));
}

/** Compiles the rules of a validated document. */
export function compileAccessPolicy(spec: { readonly access?: AppAccess | undefined }): CompiledAccessPolicy {
  const { access } = spec;
  if (!access) return EMPTY_ACCESS_POLICY;
  return {
    v: 1,
    roles: distinct((access.roles ?? []).map(role => role.id)),
    defaultRoles: distinct(access.defaultRoles ?? []),
    collections: compileRules(access.collections, rule => {
      const assignee = validAssignee(rule.assignee);
      return { ...pickSubjects(rule, SUBJECT_FIELDS), ...(assignee && { assignee }) };
    }),
    operations: compileRules(access.operations, rule => ({
      ...pickSubjects(rule, ['callers']),
      ...(rule.runAs === 'app' && { runAs: rule.runAs }),
    })),
    pages: Object.fromEntries(
      Object.entries(access.pages ?? {}).map(([page, subject]) => [page, copySubject(subject)]),
    ),
  };
}

/** Parses a stored policy, given as JSON or as an object; null means that it must be recompiled. */
export function parseStoredAccessPolicy(stored: unknown): CompiledAccessPolicy | null {
  const value = typeof stored === 'string' ? parseJson(stored) : stored;
  if (!isPlainRecord(value) || value.v !== 1 || !Array.isArray(value.roles)) return null;
  const policy = value as Partial<CompiledAccessPolicy>;
  return {
    v: 1,
    roles: value.roles,
    defaultRoles: Array.isArray(value.defaultRoles) ? value.defaultRoles : [],
    collections: policy.collections ?? {},
    operations: policy.operations ?? {},
    pages: policy.pages ?? {},
  };
}

export function policyUsesRoles(policy: CompiledAccessPolicy): boolean {
  return policy.roles.length > 0;
}

function declaredRoles({ roles }: CompiledAccessPolicy, ids: readonly string[]): string[] {
  const declared = new Set(roles);
  return distinct(ids.filter(id => declared.has(id)));
}

/** The roles a viewer holds: those given to the member and the default ones, as far as the policy declares them. */
export function effectiveRoles(
  policy: CompiledAccessPolicy,
  viewer: Pick<ViewerAccessFacts, 'signedIn' | 'memberRoles' | 'disabled'>,
): string[] {
  if (viewer.disabled || !viewer.signedIn) return [];
  return declaredRoles(policy, [...(viewer.memberRoles ?? []), ...policy.defaultRoles]);
}

/** The owner's roles: the chosen ones, or all if none were chosen. */
export function ownerEffectiveRoles(
  policy: CompiledAccessPolicy,
  chosenRoles: readonly string[] | null | undefined,
): string[] {
  const declared = declaredRoles(policy, chosenRoles ?? []);
  return effectiveRoles(policy, { signedIn: true, memberRoles: declared.length > 0 ? declared : policy.roles });
}

export function accessContextFor(policy: CompiledAccessPolicy, viewer: ViewerAccessFacts): AccessContext {
  return {
    policy,
    roles: viewer.isOwner ? ownerEffectiveRoles(policy, viewer.ownerRoles) : effectiveRoles(policy, viewer),
    isOwner: viewer.isOwner,
    signedIn: viewer.signedIn,
    ...(viewer.system === true && { bypass: true }),
  };
}

/** Whether a subject admits a caller. A role list admits the owner only through the owner's roles. */
export function subjectAllows(subject: AccessSubject, caller: AccessStanding): boolean {
  if (caller.bypass || subject === 'everyone') return true;
  if (subject === 'owner') return caller.isOwner;
  if (subject === 'signedIn') return caller.signedIn || caller.isOwner;
  // Stored policies are not validated in depth: deny on any unexpected value.
  return Array.isArray(subject) && !new Set<string>(subject).isDisjointFrom(new Set(caller.roles));
}

/** The subject that governs an action. `writes` is the collection's own write policy, null for per-user collections. */
export function collectionSubject(
  policy: CompiledAccessPolicy,
  collection: string,
  action: CollectionAction,
  writes: string | null,
): AccessSubject {
  const declared = ownField(policy.collections, collection)?.[action];
  if (declared !== undefined) return declared;
  return action !== 'read' && writes === 'owner' ? 'owner' : 'everyone';
}

/** The field that names users who may read or update a row although the rules deny them, or null. */
export function assigneeFallback(
  policy: CompiledAccessPolicy,
  collection: string,
  action: CollectionAction,
  scope: string | null | undefined,
): string | null {
  if ((action !== 'read' && action !== 'update') || scope === 'user') return null;
  return validAssignee(ownField(policy.collections, collection)?.assignee) ?? null;
}

/** Describes a subject for access-denied messages. */
export function describeSubject(subject: AccessSubject): string {
  if (Array.isArray(subject)) return `roles: ${subject.join(', ')}`;
  if (subject === 'signedIn') return 'signed-in users';
  if (subject === 'owner') return 'the app author';
  return 'everyone';
}
