import { describe, expect, test } from 'vitest';
import { type AccessSubject, AppAccessSchema } from '../document/access-schema.ts';
import {
  type AccessStanding,
  accessContextFor,
  assigneeFallback,
  collectionSubject,
  compileAccessPolicy,
  describeSubject,
  EMPTY_ACCESS_POLICY,
  parseStoredAccessPolicy,
  subjectAllows,
} from './access.ts';
import { canViewPage, pickCurrentPage } from './page-access.ts';

const role = (id: string) => ({ id, label: id });
const compile = (access: unknown) => compileAccessPolicy({ access: AppAccessSchema.parse(access) });

test('rules compile to their stored form, without what grants nothing', () => {
  const editors = ['editor'];
  const access = AppAccessSchema.parse({
    roles: [role('editor'), role('viewer'), role('editor')],
    defaultRoles: ['viewer', 'ghost', 'viewer'],
    collections: {
      constructor: { delete: 'owner', read: editors },
      badAssignee: { assignee: '1st' },
      longAssignee: { assignee: 'a'.repeat(65) },
      tasks: { assignee: 'who' },
    },
    operations: { plain: { runAs: 'caller' }, order: { runAs: 'app' }, close: { callers: 'signedIn' } },
    pages: { admin: editors },
  });
  const policy = compileAccessPolicy({ access });
  expect(JSON.stringify(policy)).toBe(
    JSON.stringify({
      v: 1,
      roles: ['editor', 'viewer'],
      defaultRoles: ['viewer', 'ghost'],
      collections: { constructor: { read: ['editor'], delete: 'owner' }, tasks: { assignee: 'who' } },
      operations: { order: { runAs: 'app' }, close: { callers: 'signedIn' } },
      pages: { admin: ['editor'] },
    }),
  );
  expect(policy.pages.admin).not.toBe(access.pages?.admin);
  expect(parseStoredAccessPolicy(JSON.stringify(policy))).toEqual(policy);
  expect(compileAccessPolicy({})).toBe(EMPTY_ACCESS_POLICY);
});

test('a subject is one of three words or a list of roles', () => {
  const pages = (subject: unknown) => AppAccessSchema.safeParse({ pages: { home: subject } }).success;
  expect([pages('everyone'), pages(['a']), pages('editors'), pages([]), pages(null)]).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});

test('a stored policy of another form is not used', () => {
  for (const stored of ['{', 'null', [], { v: 2, roles: [] }, { v: '1', roles: [] }, { v: 1 }]) {
    expect(parseStoredAccessPolicy(stored)).toBeNull();
  }
  expect(parseStoredAccessPolicy({ v: 1, roles: [], pages: null })).toEqual(EMPTY_ACCESS_POLICY);
});

describe('roles', () => {
  const policy = compile({ roles: [role('editor'), role('viewer')], defaultRoles: ['viewer', 'ghost'] });
  const ab = compile({ roles: [role('a'), role('b')], defaultRoles: ['c'] });
  const member = { isOwner: false, signedIn: true };
  const owner = { isOwner: true, signedIn: true };
  test.each([
    [
      'a member holds declared and default roles',
      policy,
      { ...member, memberRoles: ['editor', 'gone'] },
      'editor viewer',
    ],
    ['a disabled member holds none', policy, { ...member, memberRoles: ['editor'], disabled: true }, ''],
    ['a guest holds none', policy, { isOwner: false, signedIn: false }, ''],
    ['the owner holds all without a choice', ab, { ...owner, ownerRoles: null }, 'a b'],
    ['the owner holds the chosen ones', ab, { ...owner, ownerRoles: ['b', 'x'], disabled: true }, 'b'],
    ['only undeclared choices are no choice', ab, { ...owner, ownerRoles: ['x'] }, 'a b'],
    ['no declared roles, none held', EMPTY_ACCESS_POLICY, owner, ''],
  ])('%s', (_, rules, facts, roles) => {
    const context = accessContextFor(rules, facts);
    expect(context.roles.join(' ')).toBe(roles);
    expect(context).not.toHaveProperty('bypass');
    expect(accessContextFor(rules, { ...facts, system: true }).bypass).toBe(true);
  });
});

test('subjects admit by sign-in, ownership, role or system run', () => {
  const nobody: AccessStanding = { roles: [], isOwner: false, signedIn: false };
  const callers: [string, AccessStanding][] = [
    ['guest', nobody],
    ['signed in', { ...nobody, signedIn: true }],
    ['editor', { ...nobody, signedIn: true, roles: ['editor'] }],
    ['owner', { ...nobody, isOwner: true }],
    ['system', { ...nobody, bypass: true }],
  ];
  const admitted = (subject: unknown) =>
    callers.filter(([, caller]) => subjectAllows(subject as AccessSubject, caller)).map(([name]) => name);
  expect(admitted('everyone')).toEqual(['guest', 'signed in', 'editor', 'owner', 'system']);
  expect(admitted('signedIn')).toEqual(['signed in', 'editor', 'owner', 'system']);
  expect(admitted('owner')).toEqual(['owner', 'system']);
  expect(admitted(['viewer', 'editor'])).toEqual(['editor', 'system']);
  expect(admitted('editor')).toEqual(['system']);
});

test('the subject of a collection action, and who is admitted as its assignee', () => {
  const policy = compile({ collections: { tasks: { read: ['editor'], assignee: 'who' } } });
  expect(collectionSubject(policy, 'tasks', 'read', 'owner')).toEqual(['editor']);
  expect(collectionSubject(policy, 'tasks', 'update', 'owner')).toBe('owner');
  expect(collectionSubject(policy, 'tasks', 'update', null)).toBe('everyone');
  expect(collectionSubject(policy, 'constructor', 'read', 'owner')).toBe('everyone');

  expect(assigneeFallback(policy, 'tasks', 'read', 'app')).toBe('who');
  expect(assigneeFallback(policy, 'tasks', 'update', null)).toBe('who');
  expect(assigneeFallback(policy, 'tasks', 'delete', null)).toBeNull();
  expect(assigneeFallback(policy, 'tasks', 'read', 'user')).toBeNull();
  expect(assigneeFallback(policy, 'toString', 'read', null)).toBeNull();
  const tampered = parseStoredAccessPolicy({ v: 1, roles: [], collections: { tasks: { assignee: "who') OR 1 --" } } });
  expect(tampered && assigneeFallback(tampered, 'tasks', 'read', null)).toBeNull();
});

test('subjects are described in plain text', () => {
  const subjects: AccessSubject[] = [['a', 'b'], 'signedIn', 'owner', 'everyone'];
  expect(subjects.map(describeSubject)).toEqual(['roles: a, b', 'signed-in users', 'the app author', 'everyone']);
});

test('pages a viewer may open, and the page shown', () => {
  const pages: Record<string, AccessSubject> = { admin: ['manager'] };
  const viewer = { kind: 'user', isOwner: false } as const;
  expect(canViewPage(pages, 'admin', viewer)).toBe(false);
  expect(canViewPage(pages, 'admin', { ...viewer, roles: ['manager'] })).toBe(true);
  expect(canViewPage(pages, 'admin', undefined)).toBe(true);
  expect(canViewPage(pages, 'constructor', viewer)).toBe(true);
  expect(canViewPage({ home: 'signedIn' }, 'home', { kind: 'guest', isOwner: false })).toBe(false);

  const keys = ['home', 'admin'];
  expect(pickCurrentPage(keys, 'admin', page => page !== 'admin')).toBe('admin');
  expect(pickCurrentPage(keys, undefined, page => page === 'admin')).toBe('admin');
  expect(pickCurrentPage(keys, 'gone', () => false)).toBe('home');
  expect(pickCurrentPage([], 'home')).toBeUndefined();
});
