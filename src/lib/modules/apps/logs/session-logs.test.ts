/*
 * Checks what timeAndLog leaves in a session's log, and that logging does not change what the
 * caller gets: the same result or error comes back, whether or not the row was written. Calls are
 * logged under a session created for the test, and listSessionLogs reads the rows back. The tests
 * also cover how values are cut, how old rows are pruned and when the owner is notified.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { sessions, userNotifications } from '#infra/db/schema.ts';
import { ExpectedError } from '#infra/errors.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { listSessionLogs, previewValue, timeAndLog } from './session-logs.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addUser('ada');
});
afterEach(() => {
  data.close();
  vi.restoreAllMocks();
});

/** Each test uses its own app, since notifications are throttled per app. */
async function addSession(id: string, appId = `app-of-${id}`) {
  await addApp(appId, 'ada');
  await db.insert(sessions).values({ id, appId, ownerId: 'ada', createdAt: new Date(0) });
  const payload = { operation: 'shop.order', params: { n: 1 } };
  return { tenantId: 'ada', sessionId: id, appId, kind: 'operation.call', payload } as const;
}
const fail = (error: unknown) => async () => {
  throw error;
};

test('a call is logged with a short outcome', async () => {
  const entry = await addSession('short');
  const rows = Array.from({ length: 1000 }, (_, n) => ({ n }));
  expect(await timeAndLog(entry, async () => rows)).toBe(rows);
  await expect(timeAndLog(entry, fail(new ExpectedError('no', 'invalid_params')))).rejects.toThrow('no');
  // Something thrown that isn't an Error is logged as its text, without a code.
  await expect(timeAndLog(entry, fail('a bare text'))).rejects.toBe('a bare text');

  const logs = await listSessionLogs('ada', 'short');
  expect(logs.map(({ status, payload }) => ({ status, payload }))).toEqual([
    { status: 'error', payload: { ...entry.payload, error: 'a bare text', errorClass: 'platform' } },
    { status: 'error', payload: { ...entry.payload, error: 'no', errorClass: 'expected', code: 'invalid_params' } },
    {
      status: 'ok',
      payload: { ...entry.payload, resultPreview: { kind: 'array', length: 1000, head: rows.slice(0, 3) } },
    },
  ]);
  expect(await listSessionLogs('somebody', 'short')).toEqual([]);
});

test('a value is kept whole up to 500 characters', () => {
  // The JSON around the text takes 11 characters, so 489 letters make exactly 500 and 490 make
  // 501.
  const whole = { text: 'x'.repeat(489) };
  expect(previewValue(whole)).toBe(whole);
  const long = { text: 'x'.repeat(490) };
  const cutOf = (value: object) => ({ kind: 'object', truncated: true, preview: JSON.stringify(value).slice(0, 500) });
  const cut = cutOf(long);
  expect(previewValue(long)).toEqual(cut);
  // Only the first 250 items are serialized, but they already fill more than 500 characters, so
  // the preview equals that of the whole list.
  const list = { items: Array(1000).fill(0) };
  expect(previewValue(list)).toEqual(cutOf(list));
  expect(previewValue([long, 1])).toEqual({ kind: 'array', length: 2, head: [cut, 1] });
  expect(previewValue('x'.repeat(501))).toBe('x'.repeat(500));
});

test('the log stays small, however many calls a session makes and whatever they carry', async () => {
  const entry = await addSession('typing');
  const text = 'x'.repeat(100_000);
  const payload = { ...entry.payload, params: { text } };
  // Pruning to 200 rows happens at random, about once in 20 inserts, so the final count varies;
  // 600 leaves room for a long run without it.
  for (let call = 0; call < 1000; call++) await timeAndLog({ ...entry, payload }, async () => text);
  await expect(timeAndLog(entry, fail(new ExpectedError(text, 'refused')))).rejects.toThrow(text);
  // The default limit of 200 would hide surplus rows.
  const logs = await listSessionLogs('ada', 'typing', 1000);
  expect(logs.length).toBeLessThan(600);
  expect(logs.filter(({ payload }) => JSON.stringify(payload).length > 2000)).toEqual([]);
  // The failed call was logged last, so pruning must have kept its row.
  expect(logs.map(({ status }) => status)).toContain('error');
});

test('a failed log write does not affect the caller', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // No session has this id, so the insert fails, for the successful call and the failing one
  // alike.
  const entry = { ...(await addSession('lost')), sessionId: 'gone' };
  expect(await timeAndLog(entry, async () => 'paid')).toBe('paid');
  await expect(timeAndLog(entry, fail(new Error('broken')))).rejects.toThrow('broken');
  expect(log).toHaveBeenCalledTimes(2);
});

test('the owner is notified of errors, except expected ones and those of scheduled runs', async () => {
  const noticed = async (id: string, error: Error) => {
    // timeAndLog rethrows the error, but only the notification matters here.
    await timeAndLog(await addSession(id), fail(error)).catch(() => undefined);
    const notices = await db.select().from(userNotifications);
    return notices.filter(({ appId }) => appId === `app-of-${id}`).map(notice => notice.data);
  };
  expect(await noticed('own', new ExpectedError('no', 'denied'))).toEqual([]);
  // The prefix of the session id alone marks a scheduled run.
  expect(await noticed('sched-1', new Error('broken'))).toEqual([]);
  expect(await noticed('window', new Error('broken'))).toEqual([{ operation: 'shop.order', error: 'broken' }]);
});
