/*
 * Checks which members of an app a caller gets to see, and with which fields. Each test starts
 * with an owner, two active members and an invited one, and `list` calls the operation with a
 * context that tests vary by viewer, ownership and schedule.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import { appMembers } from '#infra/db/schema.ts';
import { type AccessContext, compileAccessPolicy } from '#platform/dsl/access/access.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { invokeUnlogged } from '../invoke.ts';
import type { OperationContext } from '../operation.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  await addApp('app', 'owner');
  // The empty display name makes the username appear as the name, and the time of 5 ms becomes
  // `v=5` in the avatar URL.
  await addUser('ada', { displayName: '', username: 'ada', avatarPath: 'a', avatarUpdatedAt: new Date(5) });
  await addUser('bob');
  await addUser('new');
  // The policy below defines only `editor`, so `legacy` is neither shown nor matched by a filter.
  const made = { appId: 'app', roles: ['editor', 'legacy'], createdAt: new Date(0) };
  for (const [id, status] of [
    ['ada', 'active'],
    ['bob', 'active'],
    ['new', 'invited'],
  ] as const) {
    await db.insert(appMembers).values({ id, userId: id, email: `${id}@invited`, status, ...made });
  }
});
afterEach(() => data.close());

const policy = compileAccessPolicy({ access: { roles: [{ id: 'editor', label: 'Editor' }] } });
const list = (context: Partial<OperationContext>, params = {}) =>
  invokeUnlogged('platform.members.list', params, { tenantId: 'owner', appId: 'app', ...context });

test('members see each other, the owner also sees e-mail addresses, and others see nothing', async () => {
  const access: AccessContext = { policy, roles: [], isOwner: false, signedIn: true };
  const as = (id: string, kind: 'user' | 'guest' = 'user') => ({ access, viewer: { kind, id } });
  const ada = { id: 'ada', name: 'ada', avatar: '/api/account/avatar/ada?v=5', roles: ['editor'] };
  const bob = { id: 'bob', name: null, avatar: null, roles: ['editor'] };
  expect(await list(as('bob'))).toEqual([ada, bob]);
  const owner = { access: { ...access, isOwner: true } };
  expect(await list(owner, { role: 'editor' })).toEqual([
    { ...ada, email: 'ada@invited' },
    { ...bob, email: 'bob@invited' },
  ]);
  expect(await list(owner, { role: 'legacy' })).toEqual([]);
  // An invited user, a guest with a member's id, a stranger and a caller without a viewer all get
  // an empty list, not an error.
  for (const caller of [as('new'), as('ada', 'guest'), as('stranger'), {}]) expect(await list(caller)).toEqual([]);
  // A scheduled run has no viewer but sees both active members. No policy is passed, so their
  // roles are empty.
  expect(await list({ scheduled: true })).toMatchObject([{ roles: [] }, { roles: [] }]);
});
