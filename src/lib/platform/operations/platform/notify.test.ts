import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { apps, users } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { invokeUnlogged } from '../invoke.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada', { emailVerifiedAt: new Date() }));
});
afterEach(() => {
  data.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const message = `<b>"R&D's"</b>\n&lt;`;
const params = { subject: 'Digest\r\nBcc: eve', message, scheduled: true };
const notify = (send?: () => unknown, scheduled = true) =>
  runWithRequestContext({ env: { EMAIL: { send } } }, () =>
    invokeUnlogged('platform.notify.owner', params, { tenantId: 'ada', appId: 'app', scheduled }),
  );

test.each([
  ['Daily\nnews', '[Daily news] Digest Bcc: eve'],
  ['', 'Digest Bcc: eve'],
])('the app %j mails its owner under the subject %j', async (name, subject) => {
  await db.update(apps).set({ name });
  const send = vi.fn();
  expect(await notify(send)).toEqual({ delivered: true });
  const html = expect.stringContaining(`pre-wrap">&lt;b&gt;&quot;R&amp;D's&quot;&lt;/b&gt;\n&amp;lt;</div>`);
  expect(send.mock.calls).toMatchObject([[{ to: 'ada@example.org', subject, html, text: message }]]);
});

test('refusals come in order: schedule, recipient, verification, quota, delivery', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const send = vi.fn().mockRejectedValue(new Error('mailbox full'));
  const code = (scheduled?: boolean) => notify(send, scheduled).catch(error => error.code);
  await setSetting('email.config', { monthlyEmails: { free: 0 } });
  await db.update(users).set({ email: '', emailVerifiedAt: null });
  expect([await code(false), await code()]).toEqual(['notify_schedule_only', 'notify_no_recipient']);
  await db.update(users).set({ email: 'ada@example.org' });
  expect(await code()).toBe('notify_email_unverified');
  await db.update(users).set({ emailVerifiedAt: new Date() });
  expect(await code()).toBe('email_quota_exhausted');
  expect(send).not.toHaveBeenCalled();
  await setSetting('email.config', {});
  const failure = { code: 'notify_delivery_failed', message: 'Email delivery failed: mailbox full' };
  await expect(notify(send)).rejects.toMatchObject(failure);
});

test('without a provider nothing is delivered and nothing fails', async () => {
  vi.stubEnv('RESEND_API_KEY', '');
  vi.spyOn(console, 'log').mockReturnValue();
  expect(await notify()).toEqual({ delivered: false });
});
