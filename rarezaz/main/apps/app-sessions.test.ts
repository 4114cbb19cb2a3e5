/*
 * Exercises AppSessions against a real AppStore and database, with only the cloud service's calls
 * mocked. Before each test the clock is frozen, platform data is opened, and the apps "a" and "b"
 * are installed from the same spec, so a test can tell one app's sessions from the other's. The
 * tests then follow a session from choice or creation through its state to the chats shown on
 * opening. Time moves only when a test advances it, which decides both session order and the chat
 * timeout.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { innerAgentSessionEntries } from '#infra/db/schema.ts';
import { getSessionState, updateSessionState } from '#modules/apps/sessions/session-state.ts';
import { addUser, appSpec, openPlatformData } from '#test/support/data/platform-data.ts';
import { deviceViewer } from '#test/support/data/viewers.ts';
import { Account } from '../cloud/account.ts';
import { AppSessions } from './app-sessions.ts';
import { AppStore } from './app-store.ts';

let data: ReturnType<typeof openPlatformData>;
let apps: AppStore;
let sessions: AppSessions;
const agentMessages = vi.fn();
const account = new Account();

beforeEach(async () => {
  // Months count from zero, so 4 is May. Only these three are faked: the database's asynchronous
  // work may need the other timing functions to keep running.
  vi.useFakeTimers({ now: Date.UTC(2026, 4, 3), toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  data = openPlatformData();
  await addUser('ada');
  const viewer = deviceViewer('ada');
  apps = new AppStore({ dataDir: data.folder, viewer });
  sessions = new AppSessions({ viewer }, apps, { agentMessages, account, deleteSessionAnchor: vi.fn() });
  // The mock outlives each test, so its calls and results are cleared here. An empty object means
  // the service has no chats for any agent.
  agentMessages.mockReset().mockResolvedValue({});
  // One agent of each mode, to show that chats are requested for "guide" alone.
  const agents = { guide: { mode: 'main', systemPrompt: 'Guide' }, helper: { mode: 'sub', systemPrompt: 'Help' } };
  for (const id of ['a', 'b']) {
    const document = appSpec({
      meta: { id, name: 'Notes' },
      session: { initialState: { tab: 1, filter: {} } },
      agents,
    });
    expect(await apps.installSpec({ spec: document, source: 'local' })).toMatchObject({ ok: true });
  }
});
afterEach(() => {
  vi.useRealTimers();
  data.close();
});

test('opens an app with its latest session, creating one if needed', async () => {
  const opened = await sessions.open('a');
  expect(opened).toMatchObject({
    app: { id: 'a' },
    spec: { meta: { id: 'a' } },
    viewer: { id: 'ada', name: null, avatar: null },
    // The tests run west of Greenwich.
    session: { name: 'Notes · 2026-05-02', createdAt: '2026-05-03T00:00:00.000Z' },
    initialState: { tab: 1, filter: {} },
    initialMessages: [],
    initialActivities: [],
  });
  expect(opened.sessions).toEqual([opened.session]);

  // Without this step both sessions would have the same creation time, and "latest" would be
  // ambiguous.
  vi.advanceTimersByTime(1000);
  const newer = await sessions.createSession('a');
  const foreign = await sessions.createSession('b');
  expect(await sessions.resolveSessionId('a')).toBe(newer.id);
  expect(await sessions.resolveSessionId('a', opened.session.id)).toBe(opened.session.id);
  // The foreign session exists but belongs to "b", so opening falls back to the latest session of
  // "a".
  expect((await sessions.open('a', foreign.id)).session).toEqual(newer);
  expect(await sessions.listSessions('a')).toEqual([newer, opened.session]);
});

test('refuses to open a removed, revoked or unknown app', async () => {
  // The messages differ because `open` asks the store first, while `createSession` goes straight
  // to loading the app.
  await expect(sessions.open('c')).rejects.toThrow('app is not installed');
  await expect(sessions.createSession('c')).rejects.toThrow('app not found');
  apps.setRevoked('a', true);
  await expect(sessions.open('a')).rejects.toThrow('This app has been revoked by its author or the platform');
});

test('reuses one preview session per app and merges new initial-state keys', async () => {
  const { id } = await sessions.previewSession('a');
  await updateSessionState('ada', id, { tab: 2 });
  expect(await sessions.previewSession('a')).toEqual({ id, initialState: { tab: 2, filter: {} } });
  // The missing `filter` key is filled in on reading only; the stored state stays as it was
  // written.
  expect(await getSessionState('ada', id)).toEqual({ tab: 2 });
  expect(await sessions.resolveSessionId('a')).not.toBe(id);
});

test('fetches main agents’ chats from the service, with a timeout', async () => {
  const asked = { id: 'm1', role: 'user', text: 'Hello', attachments: [1] };
  const answered = { id: 'm2', role: 'assistant', text: 'Hi', blocks: [], tools: [], status: 'done' };
  agentMessages.mockResolvedValue({ guide: [asked, answered] });
  const { session, initialMessages } = await sessions.open('a');
  expect(agentMessages).toHaveBeenCalledExactlyOnceWith('a', session.id, ['guide']);
  expect(initialMessages).toEqual([
    { id: 'm1', agentName: 'guide', role: 'user', kind: 'user-text', text: 'Hello', status: 'done' },
    { ...answered, agentName: 'guide', kind: 'assistant-text' },
  ]);
  // The timeout's timer must be cleared once the chats arrive.
  expect(vi.getTimerCount()).toBe(0);

  const entry = { type: 'user', uuid: 'u1', message: { content: 'Kept here' } };
  const at = { sessionId: session.id, subpath: 'agents/guide', uuid: 'u1', position: 0, createdAt: new Date() };
  await db.insert(innerAgentSessionEntries).values({ ...at, payload: entry });
  expect((await sessions.open('a')).initialMessages).toMatchObject([{ id: 'u1', text: 'Kept here' }]);
  // A local transcript takes precedence, so leaving this row would hide the empty results expected
  // below.
  await db.delete(innerAgentSessionEntries);

  agentMessages.mockRejectedValue(new Error('offline'));
  expect(await sessions.open('a')).toMatchObject({ initialMessages: [] });

  agentMessages.mockReturnValue(new Promise(() => {}));
  const opening = sessions.open('a');
  // The timer starts only after the app and session have loaded. Advancing the clock before that
  // would not count towards the timeout.
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  await vi.advanceTimersByTimeAsync(2500);
  expect(await opening).toMatchObject({ initialMessages: [] });
});
