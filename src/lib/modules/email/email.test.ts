/*
 * Tests sending an app's e-mail through `sendAppEmail`, down to the provider's request and the
 * rows recorded in `emailSends`. Each test starts with its own platform data, one user with one
 * app, and blank e-mail variables, then chooses the delivery path by setting a key or putting a
 * binding into the request context. Where a request to Resend has to succeed or be refused, a
 * local server plays its part and the injected `fetch` redirects to it; the binding is a mock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { emailSends } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { jsonReply, plainReply, startUpstream } from '#test/fakes/upstream.ts';
import { setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { sendAppEmail } from './app-email.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  // `gold` is not a plan code, hence the cast; the quota message below shows that such a user is
  // treated as being on the free plan.
  await addApp('app', await addUser('ada', { plan: 'gold' as never, planSource: 'admin' }));
  // An empty value reads as unset in the delivery code, so variables of the machine running the
  // tests have no effect.
  for (const name of ['RESEND_API_KEY', 'EMAIL_FROM', 'EMAIL_APP_FROM', 'EMAIL_REPLY_TO']) vi.stubEnv(name, '');
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  data.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const content = { subject: 'Digest', html: '<p>a</p>', text: 'a\nb' };
const email = { ownerId: 'ada', appId: 'app', category: 'notify_owner', to: 'ada@example.org', ...content };
const statuses = async () => (await db.select().from(emailSends)).map(row => row.status);

test('without a provider the e-mail is printed and not recorded', async () => {
  const logged = vi.spyOn(console, 'log').mockReturnValue();
  expect(await sendAppEmail(email)).toEqual({ ok: true, delivered: false });
  expect(logged.mock.calls[0]?.[0]).toContain('  │ subject: Digest\n  │ ---\n  │ a\n  │ b\n  └─');
  expect(await statuses()).toEqual([]);
});

// With a cap of 1, the 422 and the `other` e-mail leave the count at 0, `m1` fills it, and the
// send at 23:59 on 31 January is refused. February starts at 0 again. The refused send adds no
// row, so five calls leave four rows.
test('only delivered notifications count, until the UTC month ends', async () => {
  const resend = await startUpstream(plainReply('bad address', 422), jsonReply({ id: 'm1' }));
  vi.stubEnv('RESEND_API_KEY', 're_1');
  vi.stubEnv('EMAIL_REPLY_TO', 'help@example.org');
  await setSetting('email.config', { monthlyEmails: { free: 1 } });
  const send = (time: string, category = email.category) =>
    sendAppEmail({ ...email, category }, { now: new Date(time), fetch: (_, init) => fetch(resend.url, init) });

  expect(await send('2026-01-01T00:00Z')).toEqual({ ok: false, error: 'Resend responded 422: bad address' });
  await send('2026-01-01T00:00Z', 'other');
  expect(await send('2026-01-01T00:00Z')).toEqual({ ok: true, delivered: true, id: 'm1' });
  const message = expect.stringContaining('(1/1 used on the free plan)');
  await expect(send('2026-01-31T23:59Z')).rejects.toMatchObject({ code: 'email_quota_exhausted', message });
  await send('2026-02-01T00:00Z');
  expect(await statuses()).toEqual(['error', 'sent', 'sent', 'sent']);
  expect(resend.requests[0]?.headers.authorization).toBe('Bearer re_1');
  expect(resend.bodies()[0]).toMatchObject({ ...content, to: [email.to], reply_to: 'help@example.org' });
});

test('a malformed key does not reach the error', async () => {
  // The line break makes the header invalid, so `fetch` throws before any request is made.
  vi.stubEnv('RESEND_API_KEY', 're_\nsecret');
  expect(await sendAppEmail(email)).toEqual({ ok: false, error: expect.stringMatching(/Bearer \[redacted\]"/) });
});

test.each([
  ['Team Kivo <a@b.test>', { name: 'Team Kivo', email: 'a@b.test' }],
  ['<a@b.test>', { email: 'a@b.test' }],
  [' a@b.test ', { email: 'a@b.test' }],
])('the binding is preferred, and gets the sender %j in parts', async (sender, from) => {
  // With a key set as well, a result from the binding proves that it takes precedence.
  vi.stubEnv('RESEND_API_KEY', 're_1');
  vi.stubEnv('EMAIL_APP_FROM', sender);
  const failure = Object.assign(new Error('slow down'), { code: 'E_RATE' });
  const send = vi.fn().mockResolvedValueOnce({ messageId: 'm2' }).mockRejectedValue(failure);
  await runWithRequestContext({ env: { EMAIL: { send } } }, async () => {
    expect(await sendAppEmail(email)).toEqual({ ok: true, delivered: true, id: 'm2' });
    expect(await sendAppEmail(email)).toEqual({ ok: false, error: 'E_RATE: slow down' });
  });
  expect(send).toHaveBeenCalledWith({ ...content, to: email.to, from });
});
