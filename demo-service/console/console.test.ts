// What the panels' browser tests don't reach.
import { afterEach, expect, test, vi } from 'vitest';
import type { ServiceCall } from '../http.ts';
import { ServiceState } from '../service-state.ts';
import { CONSOLE_ROUTES } from './index.ts';

afterEach(() => vi.useRealTimers());

function serviceWith(document: object) {
  const service = new ServiceState({});
  const spec = { version: '0.1', meta: { id: 'app', name: 'App' }, pages: { main: { type: 'Page', children: [] } } };
  const app = service.addApp({ ...spec, ...document }, { isPublished: true });
  const call = async (route: string, params: object, body?: object) => {
    const request = { user: service.account, params: { appId: app.id, ...params }, json: () => body };
    return CONSOLE_ROUTES[route]?.(request as unknown as ServiceCall, service);
  };
  return { service, app, call };
}

test('an enabled task runs at its time every day, on top of the seed rows, until it is switched off', async () => {
  vi.useFakeTimers({ now: Date.parse('2026-03-14T08:00:00Z'), toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const insert = { type: 'operation.call', operation: 'platform.db.insert', params: { collection: 'log', rows: [{}] } };
  const { app, call } = serviceWith({
    data: { collections: { log: { schema: {}, seed: [{}] } } },
    schedules: [{ id: 'task', description: '', cadence: { kind: 'daily', atMinuteUtc: 9 * 60 }, actions: [insert] }],
  });
  const setEnabled = (enabled: boolean) => call('PUT /api/apps/:appId/schedules', {}, { taskId: 'task', enabled });

  await setEnabled(true);
  await vi.advanceTimersByTimeAsync(2 * 3_600_000);
  const afterOneRun = app.collections.log;
  await vi.advanceTimersByTimeAsync(24 * 3_600_000);
  await setEnabled(false);
  await vi.advanceTimersByTimeAsync(48 * 3_600_000);
  expect(app.tasks.get('task')?.runs).toMatchObject([
    { error: null, startedAt: '2026-03-15T09:00:00.000Z' },
    { error: null, startedAt: '2026-03-14T09:00:00.000Z' },
  ]);
  expect(app.collections.log).toHaveLength(3);
  expect(app.collections.log).toEqual(expect.arrayContaining(afterOneRun ?? []));
});

test("a version's access review tells whether it differs from the live version", async () => {
  const { service, app, call } = serviceWith({});
  const roles = [{ id: 'clerk', label: 'Clerk' }];
  service.saveDraft(app, { ...app.spec, access: { roles } }, 'builder');
  const reviews = app.versions.map(({ id }) =>
    call('GET /api/apps/:appId/versions/:versionId/access', { versionId: id }),
  );
  expect(await Promise.all(reviews)).toMatchObject([
    { roles, differsFromLive: true },
    { roles: [], differsFromLive: false },
  ]);
});
