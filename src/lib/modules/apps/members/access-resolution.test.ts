/*
 * Checks how a caller's roles follow from a published version's rules and the stored membership,
 * on a database that is opened before and closed after every test. `publish` stores a version and
 * points the app at it, then `resolve` asks for the access context of a chosen viewer. Rows are
 * changed between calls within one test. That works because these calls run outside a request
 * context, where the memo keeps nothing and each call reads the database again.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db, getLocalDb } from '#infra/db/db.ts';
import { appAccessPolicies, appMemberSettings, appMembers, appVersions } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { memoized } from '#infra/request-memo.ts';
import { EMPTY_ACCESS_POLICY } from '#platform/dsl/access/access.ts';
import { addApp, addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { loadPublishedAccessPolicy, resolveAccessContext } from './access-resolution.ts';
import { getMemberSettings, roleList } from './members.ts';

const at = new Date(0);
/**
 * Only `reader` is a default role, so `editor` in a result must come from a membership or from
 * being the owner.
 */
const access = { roles: ['editor', 'reader'].map(id => ({ id, label: id })), defaultRoles: ['reader'] };

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  for (const id of ['owner', 'active', 'requested', 'disabled', 'nobody']) await addUser(id);
  await addApp('app', 'owner');
});
afterEach(() => data.close());

async function publish(spec: unknown) {
  const version = { ownerId: 'owner', appId: 'app', versionNumber: 1, source: 'initial', createdAt: at } as const;
  await db.insert(appVersions).values({ id: 'v', spec, ...version });
  data.sqlite.exec("UPDATE apps SET published_version_id = 'v'");
}

/**
 * Without an id there is no viewer at all, which differs from a guest who has an id.
 */
const resolve = (id?: string, kind: 'user' | 'guest' = 'user') =>
  resolveAccessContext({ tenantId: 'owner', appId: 'app', viewer: id === undefined ? undefined : { kind, id } });

test("a caller holds the roles that the published rules and the caller's membership give", async () => {
  await publish(appSpec({ access }));
  // `gone` is not declared in the published rules, so it must drop out: the active member gets
  // `editor` from this row plus the default `reader`.
  const member = { appId: 'app', roles: ['editor', 'gone'], createdAt: at };
  await db
    .insert(appMembers)
    .values(
      (['active', 'requested', 'disabled'] as const).map(id => ({ id, userId: id, email: id, status: id, ...member })),
    );
  const roles = async (...caller: Parameters<typeof resolve>) => (await resolve(...caller)).roles;
  expect(await roles('active')).toEqual(['editor', 'reader']);
  // A membership that isn't active counts as holding no roles, which still leaves the defaults.
  expect(await roles('requested')).toEqual(['reader']);
  expect(await roles('nobody')).toEqual(['reader']);
  // Being disabled takes away even the default roles, unlike having no membership.
  expect(await resolve('disabled')).toMatchObject({ roles: [], signedIn: true, isOwner: false });
  // The id matches the owner's, but ownership also requires the kind `user`.
  expect(await resolve('owner', 'guest')).toMatchObject({ roles: [], signedIn: false, isOwner: false });
  expect(await resolve()).toMatchObject({ roles: [], signedIn: false });
  // No settings row exists yet, so `ownerRoles` is null and the owner acts in every declared role.
  expect(await resolve('owner')).toMatchObject({ roles: ['editor', 'reader'], isOwner: true });
  // The number and the repeated entry are filtered out on reading, leaving `['editor']`.
  await db.insert(appMemberSettings).values({ appId: 'app', ownerRoles: ['editor', 1, 'editor'], updatedAt: at });
  expect(await getMemberSettings('app')).toMatchObject({ ownerRoles: ['editor'], joinRequests: false });
  expect(await getMemberSettings('other')).toMatchObject({ ownerRoles: null, inviterRoles: [] });
  expect(roleList('editor')).toEqual([]);
});

test('a scheduled run acts as the system', async () => {
  const context = await resolveAccessContext({ tenantId: 'owner', appId: 'app', scheduled: true });
  expect(context).toMatchObject({ bypass: true, isOwner: true, signedIn: false, roles: [] });
});

test('a compiled policy is cached, and recompiled when the cache entry is unreadable', async () => {
  // `toBe` compares identity: an app without a published version and an unknown app both get the
  // shared constant.
  expect(await loadPublishedAccessPolicy('app')).toBe(EMPTY_ACCESS_POLICY);
  expect(await loadPublishedAccessPolicy('none')).toBe(EMPTY_ACCESS_POLICY);
  await publish(appSpec({ access }));
  const policy = await loadPublishedAccessPolicy('app');
  expect(policy.roles).toEqual(['editor', 'reader']);
  // With the spec emptied, only the cached row can still supply the two roles.
  data.sqlite.exec("UPDATE app_versions SET spec = '{}'");
  expect(await loadPublishedAccessPolicy('app')).toEqual(policy);
  // Now the cache can't be parsed, so the policy is compiled from the emptied spec and has no
  // roles.
  data.sqlite.exec("UPDATE app_access_policies SET policy = 'broken'");
  expect((await loadPublishedAccessPolicy('app')).roles).toEqual([]);
});

test('malformed rules fail closed', async () => {
  await publish(appSpec({ access: { pages: { home: 'everybody' } } }));
  await expect(resolve('owner')).rejects.toThrow(
    'app access policy is malformed — refusing to run without it (fail closed)',
  );
  // Compiling throws before the caching step, so no policy is stored for this version.
  expect(await db.select().from(appAccessPolicies)).toEqual([]);
});

test('a load is memoized per request, except after a failure', async () => {
  let loads = 0;
  const load = async () => {
    if (++loads === 1) throw new Error('lost');
    return loads;
  };
  await runWithRequestContext({ db: getLocalDb() as typeof db }, async () => {
    // Both calls share the first load and its failure. The failure isn't kept, so the next pair
    // loads once more and shares the result 2.
    await expect(Promise.all([memoized('k', load), memoized('k', load)])).rejects.toThrow('lost');
    expect(await Promise.all([memoized('k', load), memoized('k', load)])).toEqual([2, 2]);
  });
  // Outside a request context nothing is shared, so the counter goes on to 3 and 4.
  expect(await Promise.all([memoized('k', load), memoized('k', load)])).toEqual([3, 4]);
});
