import { randomBytes } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { agentProviders, providerSessionAffinity } from '#infra/db/schema.ts';
import { addProvider } from '#test/support/data/metering.ts';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { encryptProviderKey } from './key-cipher.ts';
import { getProviderForProxy } from './providers.ts';
import { type ProviderRequest, resolveProxyProviderWithFailover, selectProviderForSession } from './selection.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(() => {
  data = openPlatformData();
});
afterEach(() => {
  data.close();
  vi.unstubAllEnvs();
});

const pick = async (request: Partial<ProviderRequest> = {}, draw = 0) =>
  (await selectProviderForSession({ kind: 'inner', sessionId: 's', ...request }, { random: () => draw }))?.id;
const change = (id: string, values: Partial<typeof agentProviders.$inferInsert>) =>
  db.update(agentProviders).set(values).where(eq(agentProviders.id, id));

test('new sessions are spread by weight, which is at least 1', async () => {
  expect(await pick()).toBeUndefined();
  expect(await db.select().from(providerSessionAffinity)).toEqual([]);
  await addProvider('light', { weight: -5 });
  await addProvider('heavy', { weight: 3 });
  await addProvider('off', { enabled: false, weight: 100 });
  await addProvider('elsewhere', { scope: 'insights', weight: 100 });
  const picks = await Promise.all([0, 0.24, 0.25, 0.99].map(draw => pick({ sessionId: `${draw}` }, draw)));
  expect(picks).toEqual(['light', 'light', 'heavy', 'heavy']);
});

test.each([
  ['insights', { weight: 0 }, 'a'],
  ['inner', { tier: 'pro' }, 'a'],
  ['inner', { enabled: false }, 'b'],
  ['inner', { scope: 'insights' }, 'b'],
  ['insights', { tier: 'pro' }, 'b'],
] as const)('in the %s pool, a session whose provider got %j continues on %s', async (kind, values, expected) => {
  await addProvider('a', { scope: kind });
  expect(await pick({ kind })).toBe('a');
  await addProvider('b', { scope: kind, weight: 1e9 });
  await change('a', values);
  expect(await pick({ kind }, 0.5)).toBe(expected);
});

test('the code pool needs a tier and keeps one provider per tier', async () => {
  await addProvider('big', { scope: 'code', tier: 'pro' });
  await addProvider('small', { scope: 'code', tier: 'basic' });
  await expect(pick({ kind: 'code' })).rejects.toThrow('tier is required');
  expect([await pick({ kind: 'code', tier: 'basic' }), await pick({ kind: 'code', tier: 'pro' })]).toEqual([
    'small',
    'big',
  ]);
  expect(await db.select().from(providerSessionAffinity)).toHaveLength(2);
});

test('wanting web search moves a session only if a capable provider exists', async () => {
  const prefer = { webSearch: true };
  await addProvider('a', { supportsWebSearch: false });
  await addProvider('b', { supportsWebSearch: false });
  expect([await pick({ prefer }, 0.9), await pick({ prefer }, 0)]).toEqual(['b', 'b']);
  await addProvider('capable');
  expect([await pick(), await pick({ prefer }), await pick()]).toEqual(['b', 'capable', 'capable']);
});

test('a disabled provider keeps serving a turn that has nowhere else to go', async () => {
  await addProvider('only', { enabled: false });
  // Selecting for a code provider without a tier fails.
  await addProvider('tierless', { enabled: false, scope: 'code' });
  for (const providerId of ['only', 'tierless']) {
    const resolution = await resolveProxyProviderWithFailover({ providerId, sessionId: 's' });
    expect(resolution).toMatchObject({ provider: { id: providerId }, failedOverTo: null });
  }
});

test('invalid stored values fall back instead of failing', async () => {
  const effortMap = JSON.stringify({ low: 'x'.repeat(41) });
  await addProvider('odd', { protocol: 'smoke' as never, effortMap, pricing: '{"tiers":[]}', priceInput: 3 });
  const pricing = { currency: 'usd', tiers: [{ input: 3, maxInputTokens: null }] };
  expect(await getProviderForProxy('odd')).toMatchObject({ protocol: 'anthropic', effortMap: null, pricing });
});

test('an encrypted key is decrypted on selection, and any other value is the key itself', async () => {
  expect(() => encryptProviderKey('sk-1')).toThrow('KIVO_PROVIDER_KEY_SECRET');
  vi.stubEnv('KIVO_PROVIDER_KEY_SECRET', randomBytes(32).toString('base64'));
  const blob = encryptProviderKey('sk-1');
  expect(Buffer.from(blob, 'base64')).toHaveLength(12 + 4 + 16);
  expect(encryptProviderKey('sk-1')).not.toBe(blob);
  const hexKey = 'ab'.repeat(32);
  for (const [index, [stored, apiKey]] of [
    [blob, 'sk-1'],
    [hexKey, hexKey],
    [`${blob}!`, `${blob}!`],
  ].entries()) {
    await addProvider(`${index}`, { apiKey: stored ?? '' });
    expect(await getProviderForProxy(`${index}`)).toMatchObject({ apiKey });
  }
});
