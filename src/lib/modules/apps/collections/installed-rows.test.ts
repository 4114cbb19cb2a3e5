/*
 * These tests install an app with an `items` collection, change its rows as the device's user
 * would, copy rows over them and read the result back. Each test gets a fixture of its own, and
 * the ones on copying call `replaceCopiedRows` directly. The clock stands still unless a test
 * moves it, because a sample row counts as edited once its update time differs from its creation
 * time. An edit that should be noticed therefore needs `advanceTimersByTime` first.
 */
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type InstallFixture, notesSpec, openInstallFixture } from '#test/support/host/install-fixture.ts';
import { replaceCopiedRows } from './installed-rows.ts';

let device: InstallFixture;
beforeEach(async () => {
  // Only `Date` is faked, so real timeouts still fire while the fixture works.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  device = await openInstallFixture();
});
afterEach(() => {
  vi.restoreAllMocks();
  return device.close();
});

const install = (items: object) =>
  device.apps.installSpec({
    spec: notesSpec({ data: { collections: { items: { schema: {}, ...items } } } }),
    source: 'local',
  });
const insert = (code: string) => device.db('insert', { rows: [{ code }] });
const codes = async () => ((await device.db('query')) as { code: string }[]).map(({ code }) => code).sort();

describe('seed rows', () => {
  test('keep their id and version, and get no audit stamps', async () => {
    // `_createdBy` is dropped as an audit key. An empty `_id` counts as none, so that row gets a
    // random UUID, and a missing `_version` becomes 0.
    await install({
      seed: [
        { _id: 'a', _version: 3, code: 'a', _createdBy: 'device' },
        { _id: '', tags: [1, { x: null }] },
      ],
    });
    expect(await device.db('query')).toEqual([
      { _id: 'a', _version: 3, code: 'a' },
      { _id: expect.stringMatching(/^[\da-f-]{36}$/), _version: 0, tags: [1, { x: null }] },
    ]);
  });

  test('are added once, and never to an existing collection', async () => {
    const seeded = { seed: [{ code: 'a' }] };
    await Promise.all([install(seeded), install(seeded)]);
    expect(await codes()).toEqual(['a']);
    // The emptied collection still exists, so the next install skips its seed rows instead of
    // bringing deleted ones back.
    await device.db('delete', { where: {} });
    await install(seeded);
    expect(await codes()).toEqual([]);
  });
});

describe('a unique field', () => {
  const violation = { code: 'unique_violation', details: { field: 'code' } };

  // The name becomes part of raw index SQL, so quotes, a backslash and letters beyond ASCII must
  // survive the quoting.
  test.for(['code', 'größe', 'Mitglieds-Nr', `"it's" \\ $`])(
    '%s holds from the install until the document drops it',
    async field => {
      const add = (value: string) => device.db('insert', { rows: [{ [field]: value }] });
      await install({ unique: [field] });
      await add('a');
      await add('b');
      await expect(add('a')).rejects.toMatchObject({
        message: `A row with this "${field}" already exists (the "${field}" field must be unique).`,
        details: { field },
      });
      // Without `unique`, the install drops the index, so a second "a" fits in beside "a" and "b".
      await install({});
      await add('a');
      expect(await device.db('query')).toHaveLength(3);
    },
  );

  test('in which seed rows clash is not enforced, but the others are', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    // Both rows share `code`, but `n` is 1 and 2. Creating everything in one transaction fails, so
    // the rows are created without indexes and each field is then tried alone: `code` only warns,
    // `n` gets its index.
    const seed = [1, 2].map(n => ({ _id: `${n}`, code: 'a', n }));
    expect(await install({ unique: ['code', 'n'], seed })).toMatchObject({ ok: true });
    expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('"code" is not enforced'));
    await insert('a');
    await expect(device.db('insert', { rows: [{ n: 1 }] })).rejects.toMatchObject({ details: { field: 'n' } });
    expect(await codes()).toEqual(['a', 'a', 'a']);
  });

  test('replaces the automatic index, as soon as no rows clash', async () => {
    await install({});
    await insert('a');
    await insert('a');
    // This filter may create a plain index under the name that the unique one needs. The install
    // has to drop it first, and the rollback brings it back when the two rows clash.
    await device.db('query', { where: { code: 'a' } });
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    expect(await install({ unique: ['code'] })).toMatchObject({ ok: true });
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('"code" is not enforced'));

    await device.db('delete', { where: {} });
    // A field that failed before is tried again at each install, and now no rows stand in the way.
    await install({ unique: ['code'] });
    await insert('a');
    await expect(insert('a')).rejects.toMatchObject(violation);
  });
});

describe('rows copied from the service', () => {
  const copy = (rows: Record<string, unknown>[]) =>
    replaceCopiedRows({ tenantId: 'device', appId: 'notes' }, { items: rows });

  test('replace the sample rows, but not rows that were added here', async () => {
    await install({ unique: ['code'], seed: [{ code: 'seed' }] });
    await insert('mine');
    // "mine" clashes with the row added here and is skipped, so only "old" counts as written.
    expect(await copy([{ code: 'mine' }, { code: 'old' }])).toBe(1);
    expect(await copy([{ _id: 'a', code: 'new' }, { code: 'newer' }])).toBe(2);
    expect(await codes()).toEqual(['mine', 'new', 'newer']);
  });

  test.for([
    ['edited', () => device.db('update', { where: { code: 'a' }, patch: { code: 'edited' } }), ['b', 'edited', 'mine']],
    ['deleted', () => device.db('delete', { where: { code: 'a' } }), ['b', 'mine']],
  ] as const)('change nothing once a sample row was %s here', async ([, change, kept]) => {
    // Seed rows and copied rows are both samples, so a change to either kind must block the next
    // copy. An edit shows in the times, a deletion in the count: one sample is left where two were
    // recorded.
    for (const seedOrCopy of ['seed', 'copy']) {
      await install({ seed: [{ code: 'a' }, { code: 'b' }] });
      if (seedOrCopy === 'copy') await copy([{ code: 'a' }, { code: 'b' }]);
      await insert('mine');
      vi.advanceTimersByTime(1);
      await change();
      expect(await copy([{ code: 'a' }, { code: 'b' }, { code: 'c' }])).toBe(0);
      expect(await codes()).toEqual(kept);
      // A collection that exists gets no seed rows, so the second round needs the app gone.
      await device.apps.remove('notes');
    }
  });

  test('replace those of an older host, unless one was edited', async () => {
    await install({ seed: [{ code: 'a' }] });
    await insert('mine');
    // Without the recorded count, samples are told apart by `_createdBy`, which must differ from
    // the device's user. Each copy records the count again, so it has to be cleared again before
    // the second one.
    const forgetSamples = () => device.data.sqlite.exec("UPDATE collections SET schema = '{}'");
    forgetSamples();
    expect(await copy([{ code: 'b' }])).toBe(1);
    expect(await codes()).toEqual(['b', 'mine']);
    forgetSamples();
    vi.advanceTimersByTime(1);
    await device.db('update', { where: { code: 'b' }, patch: { code: 'edited' } });
    expect(await copy([{ code: 'b' }])).toBe(0);
    expect(await codes()).toEqual(['edited', 'mine']);
  });

  test('keep the ids by which own rows and other copies name them', async () => {
    const collections = {
      projects: { schema: {}, seed: [{ name: 'Work', tags: ['a'] }, { name: 'Home' }, { name: 'Home' }] },
      tasks: { schema: {} },
    };
    await device.apps.installSpec({ spec: notesSpec({ data: { collections } }), source: 'local' });
    type Found = { _id: string; name?: string; project?: string; also?: string[] };
    const read = async (collection: string) => (await device.db('query', { collection })) as Found[];
    const [work, ...homes] = (await read('projects')).map(({ _id }) => _id);
    const [home = ''] = homes;
    await device.db('insert', { collection: 'tasks', rows: [{ project: work }, { project: home }] });
    const own = await read('tasks');

    // These are UUIDs because a row is matched by content only if its id looks generated.
    const [serviceWork, ...serviceOthers] = Array.from({ length: 4 }, () => randomUUID());
    /** What tasks name: the names of their projects. */
    async function sync(projects: object[]) {
      // The task comes before the projects that it names, which works because all ids are
      // collected before any row is written.
      const tasks = [{ _id: 't', project: serviceWork, also: serviceOthers }];
      await replaceCopiedRows({ tenantId: 'device', appId: 'notes' }, { tasks, projects } as never);
      // An id that wasn't translated to the local one would show up as undefined here.
      const names = new Map((await read('projects')).map(({ _id, name }) => [_id, name]));
      const found = await read('tasks');
      expect(found).toEqual(expect.arrayContaining(own));
      return found.map(({ project = '', also = [] }) => [project, ...also].map(id => names.get(id)));
    }
    // The audit key and the different order of `tags` and `name` must not keep this from matching
    // the seed row.
    const copied = (name: string, more = {}) => ({
      _id: serviceWork,
      _version: 4,
      tags: ['a'],
      name,
      _createdBy: 'x',
      ...more,
    });
    // Each of the two equal "Home" rows has to take a different local id. "New" matches nothing
    // and keeps the service's id.
    const others = ['Home', 'Home', 'New'].map((name, at) => ({ _id: serviceOthers[at], name }));
    expect(await sync([copied('Work'), ...others])).toEqual([['Work'], ['Home'], ['Work', 'Home', 'Home', 'New']]);
    expect(new Set((await read('projects')).map(({ _id }) => _id))).toEqual(
      new Set([work, ...homes, serviceOthers[2]]),
    );
    // The service's changes still arrive.
    expect(await sync([copied('Office'), ...others])).toEqual([
      ['Office'],
      ['Home'],
      ['Office', 'Home', 'Home', 'New'],
    ]);

    vi.advanceTimersByTime(1);
    await device.db('update', { collection: 'projects', where: { _id: home }, patch: { name: 'House' } });
    const edited = await read('projects');
    // One edited project blocks the copy of all projects, so "Office" stays, while the tasks are
    // still replaced. Names are sorted since either "Home" may be the edited one.
    expect((await sync([copied('Work'), ...others])).map(names => names.toSorted())).toEqual([
      ['Office'],
      ['House'],
      ['Home', 'House', 'New', 'Office'],
    ]);
    expect(await read('projects')).toEqual(edited);
  });

  test('keep the ids that the author chose, and all texts that look like these', async () => {
    await install({ seed: [{ name: 'Work' }] });
    // "work" is no UUID, so the row isn't matched with the seed row, and `project` and `kind` keep
    // their text.
    const rows = [
      { _id: 'work', name: 'Work' },
      { _id: 'a', name: 'Report', project: 'work', kind: 'work' },
    ];
    await copy(rows);
    expect(await device.db('query')).toMatchObject(rows);
  });

  test('leave the old rows in place when the disk is full', async () => {
    await install({ seed: [{ code: 'old' }] });
    // SQLite won't go below the current size, so the file just can't grow. The long row then fails
    // with SQLITE_FULL (13), and the deletion before it is rolled back too.
    device.data.sqlite.exec('PRAGMA max_page_count = 1');
    await expect(copy([{ code: 'x'.repeat(1_000_000) }])).rejects.toMatchObject({ cause: { errcode: 13 } });
    expect(await codes()).toEqual(['old']);
  });
});
