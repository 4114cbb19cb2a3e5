/*
 * Runs the transcript stores and the UI replay against a test database opened before each test and
 * closed after it. The tests write agent entries through the store and platform markers straight
 * into the table, then compare what the agent loads with what a chat window shows.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import { innerAgentSessionEntries, sessions } from '#infra/db/schema.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import {
  builderSessionStore,
  innerAgentSessionStore,
  innerAgentSubpath,
  listUiMessages,
  nextPosition,
} from './transcripts.ts';

const store = innerAgentSessionStore;
const subpath = innerAgentSubpath('main');
const key = { sessionId: 's', subpath };
const user = (uuid: string, content: string) => ({ type: 'user', uuid, message: { content } });

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('owner');
  await addApp('app', 'owner');
  await db.insert(sessions).values({ id: 's', ownerId: 'owner', appId: 'app', createdAt: new Date(0) });
});
afterEach(() => data.close());

test('a duplicate entry is stored once, but still uses up a position', async () => {
  const [a, b, c] = [user('a', '1'), user('b', '2'), { type: 'summary' }] as const;
  await store.append(key, [a, b]);
  // The last position is 1, so this batch starts at 2. The repeated a and b conflict at 2 and 3
  // and are dropped, which leaves position 4 for c. Having no uuid, c gets one made from its
  // subpath, position and type.
  await store.append(key, [a, b, c]);
  expect(await store.load(key)).toEqual([a, b, c]);
  const rows = await db.select().from(innerAgentSessionEntries).orderBy(innerAgentSessionEntries.position);
  expect(rows.map(row => [row.uuid, row.position])).toEqual([
    ['a', 0],
    ['b', 1],
    ['__nouuid__:agents/main:4:summary', 4],
  ]);
  await store.append(key, []);
  await store.append({ sessionId: 's' }, [a]);
  expect(await store.listSubkeys({ sessionId: 's' })).toEqual([subpath]);
  await store.delete(key);
  expect(await store.load(key)).toBeNull();
  expect(await store.load({ sessionId: 's' })).toEqual([a]);
  // The builder store reads another table, so the same session id finds nothing there.
  expect(await builderSessionStore.load({ sessionId: 's' })).toBeNull();
  await expect(store.append({ sessionId: 'gone' }, [a])).rejects.toThrow('FOREIGN KEY');
});

test('the UI replay includes platform markers, which the agent never loads', async () => {
  const prompt = { type: 'kivo:user-prompt', text: 'Hello' };
  const mark = { sessionId: 's', subpath, uuid: 'kivo-1', kind: 'kivo', createdAt: new Date(0) } as const;
  const position = await nextPosition(innerAgentSessionEntries, key);
  await db.insert(innerAgentSessionEntries).values({ ...mark, payload: prompt, position });
  // The agent's copy of the prompt has an attachment note. The replay shows the anchor's text
  // instead, under this entry's id.
  await store.append(key, [user('a', 'Hello\n\n---\nAttached to this message: a.png')]);
  // An array has no string type, so listUiMessages filters it out before the replay.
  await db.insert(innerAgentSessionEntries).values({ ...mark, uuid: 'kivo-2', payload: ['no entry'], position: 9 });
  expect(await listUiMessages(innerAgentSessionEntries, 's', subpath)).toEqual([
    { id: 'a', role: 'user', text: 'Hello' },
  ]);
  expect(await listUiMessages(innerAgentSessionEntries, 's', '')).toEqual([]);
  expect(await store.load(key)).toHaveLength(1);
});
