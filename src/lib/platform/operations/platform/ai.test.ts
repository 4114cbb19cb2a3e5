/*
 * Runs the AI operations through `invokeUnlogged` against a fake upstream server and platform data
 * that is opened afresh for each test. A test first registers the fake as the provider of a pool
 * with `serve`, then makes the call, and finally compares the reply, the request bodies that the
 * fake recorded, and the rows left in the database. Those rows show whether the payer was charged
 * and whether the call's token was removed. The streaming test calls `openAiGenerateUpstream`
 * directly, because it has to look at the token while the call is still open.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import { agentLlmTokens, imageGenerations, providerUsageHourly } from '#infra/db/schema.ts';
import type { ProviderPool } from '#infra/llm-proxy/providers/providers.ts';
import { saveFile } from '#modules/apps/files/store.ts';
import { buildLocaleSteer } from '#platform/agent/locale-steer.ts';
import { eventReply, jsonReply, messageReply, plainReply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, readCharges, setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import type { MeterIdentity } from '../caller.ts';
import { invokeUnlogged } from '../invoke.ts';
import type { OperationContext } from '../operation.ts';
import { openAiGenerateUpstream } from './ai-text.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  // The user must exist first, because `addApp` takes the result of `addUser` as its owner.
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
});
afterEach(() => data.close());

const meter: MeterIdentity = { owner: { kind: 'user', id: 'ada' }, sponsored: false, viewer: null, planCode: 'free' };
const context = { tenantId: 'ada', appId: 'app', meter };
/**
 * `more` is spread last, so passing `{ meter: undefined }` takes the billing identity away from
 * the shared context.
 */
const call = (name: string, params: object, more: Partial<OperationContext> = {}) =>
  invokeUnlogged(`platform.ai.${name}`, params, { ...context, ...more });

const text = (text: string) => ({ type: 'text', text });
const tokens = async () => db.select().from(agentLlmTokens);

/**
 * The pool name serves as both arguments of `addProvider`, so one test can serve two pools side by
 * side.
 */
async function serve(reply = messageReply(text('Hi')), scope: ProviderPool = 'app-generate') {
  const upstream = await startUpstream(reply);
  await addProvider(scope, { scope, baseUrl: upstream.url, model: 'm' });
  return upstream;
}

/**
 * The content is all zero bytes. The default three bytes encode to 'AAAA' in base64, which the
 * image test expects in the request.
 */
const upload = async (mimeType: string | null, size = 3, appId = 'app') =>
  (await saveFile({ tenantId: 'ada', appId, name: 'file', mimeType, bytes: new Uint8Array(size) })).id;

test("generate returns the model's text, charges once and leaves no token", async () => {
  const upstream = await serve(messageReply(text(' Ro'), { type: 'thinking', text: 'no' }, text('ses ')));
  // The empty `system` and `imageFileId` stand for unused form fields: the call must behave as if
  // neither had been given.
  expect(await call('generate', { prompt: 'Name a flower', system: '', imageFileId: '' })).toEqual({ text: 'Roses' });
  // Comparing the whole string also proves that `system` and `stream` are absent and that the
  // default of 1024 tokens is sent.
  expect(upstream.requests[0]?.body).toBe(
    '{"model":"m","max_tokens":1024,"thinking":{"type":"disabled"},"messages":[{"role":"user","content":"Name a flower"}]}',
  );
  expect(await readCharges()).toMatchObject([
    {
      ownerId: 'ada',
      reason: 'inner',
      bucket: 'quota-basic',
      quotaTokens: 120,
      sessionId: 'app:app',
      conversationTurnId: expect.any(String),
    },
  ]);
  expect(await tokens()).toEqual([]);
});

test('a streamed call holds its token until released, and a guest is paid for by the public pool', async () => {
  // The guest's own id stays on the token as owner and viewer, while the charge is booked to
  // 'global'.
  await serve(eventReply([{ type: 'message_delta', usage: { output_tokens: 2 } }]));
  const viewer = { kind: 'guest', id: 'g1' } as const;
  const guest = { ...meter, owner: { kind: 'public', id: 'g1' }, viewer, conversationTurnId: 'turn' } as const;
  const guestContext = { ...context, sessionId: 's', meter: guest };
  // `generateText` would release the call by itself, which leaves no moment to see the token.
  const { response, release } = await openAiGenerateUpstream({ prompt: 'x' }, guestContext, { stream: true });
  const meterContext = { ownerKind: 'public', ownerId: 'g1', viewerKind: 'guest', viewerId: 'g1' };
  expect(await tokens()).toMatchObject([{ agentName: 'ai-generate', sessionId: 's', maxRequests: 2, meterContext }]);
  // The body is read to its end before the release, the order that `openAiGenerateUpstream` asks
  // of its callers.
  await response.text();
  await release();
  expect(await readCharges()).toMatchObject([{ ownerId: 'global', creditsMicro: -1000, conversationTurnId: 'turn' }]);
  expect(await tokens()).toEqual([]);
});

// The last column is the number of charges. A blank reply is charged although the call fails,
// while an error status or an unreadable body costs nothing.
test.each([
  [
    'an error status',
    jsonReply({}, 503),
    { code: 'ai_upstream_error', message: expect.stringContaining('(HTTP 503)') },
    0,
  ],
  ['a blank reply', messageReply(text(' \n')), { code: 'ai_empty' }, 1],
  ['a reply that is no JSON', plainReply('<html>'), { name: 'SyntaxError' }, 0],
])('%s fails the call and leaves no token', async (_, reply, error, charges) => {
  await serve(reply);
  await expect(call('generate', { prompt: 'x' })).rejects.toMatchObject(error);
  expect(await tokens()).toEqual([]);
  expect(await readCharges()).toHaveLength(charges);
  // The provider's hourly count rises by one in each case, charged or not.
  expect(await db.select().from(providerUsageHourly)).toMatchObject([{ requests: 1 }]);
});

test('refusals come in order: identity, provider, credits, image', async () => {
  // The empty file id can't be found, so the image refusal is there from the start and shows up
  // only once the earlier checks pass.
  const describe = (more?: Partial<OperationContext>) => call('describeImage', { fileId: '' }, more);
  await setSetting('credits.config', { signupGrantCredits: 0 });
  await expect(describe({ meter: undefined })).rejects.toMatchObject({ code: 'ai_billing_unavailable' });
  await expect(describe()).rejects.toThrow("in the 'app-describe-image' or 'app-generate' pool");
  const upstream = await serve();
  // With no signup grant, the sponsored call is refused for lack of credits, while the same call
  // without sponsorship gets as far as the image.
  await expect(describe({ meter: { ...meter, sponsored: true } })).rejects.toMatchObject({
    code: 'insufficient_credits',
  });
  await expect(describe()).rejects.toMatchObject({ code: 'ai_image_not_found' });
  // The image is refused after the token was issued, so the empty token list shows that the catch
  // block released it.
  expect([upstream.requests, await tokens()]).toEqual([[], []]);
});

// The messages repeat the type as it was stored, capitals included, although the check ignores
// case. The size row is one byte over the limit, 5,242,881.
test.each([
  ['Application/PDF', 3, 'app', 'is a PDF, not an image'],
  ['Image/SVG+xml', 3, 'app', "(got 'Image/SVG+xml')"],
  [null, 3, 'app', "(got 'unknown')"],
  ['image/png', 5 * 1024 * 1024 + 1, 'app', 'too large'],
  ['image/png', 3, 'other', 'was not found'],
])('a %s file of %i bytes in %s is refused', async (mimeType, size, appId, message) => {
  // The file of the last row belongs to 'other', but the call runs as 'app' and so can't see it.
  await Promise.all([serve(), addApp('other', 'ada')]);
  await expect(call('describeImage', { fileId: await upload(mimeType, size, appId) })).rejects.toThrow(message);
  expect(await tokens()).toEqual([]);
});

test('an image goes inline to the vision pool, or to the text pool without one', async () => {
  const fileId = await upload('Image/PNG');
  // Only the text pool has a provider during the first call. The vision provider is added
  // afterwards, and the single body in `fallback` proves that the second call went there instead.
  const fallback = await serve();
  await call('describeImage', { fileId, maxTokens: 5, locale: null });
  const vision = await serve(messageReply(text('Black')), 'app-describe-image');
  expect(await call('generate', { prompt: 'Colour?', imageFileId: fileId })).toEqual({ text: 'Black' });

  const image = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } };
  const question = text('Describe this image in detail. Transcribe any text it contains verbatim.');
  expect(fallback.bodies()).toMatchObject([{ max_tokens: 5, messages: [{ content: [image, question] }] }]);
  expect(vision.bodies()).toMatchObject([{ messages: [{ content: [image, text('Colour?')] }] }]);
});

// The third locale has 65 characters, one too many, and is dropped. The last is blank, so no
// `system` key is sent at all.
test.each([
  [undefined, ' ja ', buildLocaleSteer('ja')],
  ['Be brief.', 'ja', `Be brief.\n\n${buildLocaleSteer('ja')}`],
  ['Be brief.', 'x'.repeat(65), 'Be brief.'],
  [undefined, '  ', undefined],
])('the system text %j with the locale %j', async (system, locale, expected) => {
  const upstream = await serve();
  await call('generate', { prompt: 'x', system, locale });
  expect(upstream.bodies()[0].system).toBe(expected);
});

test("generateImage counts against the payer's quota and costs no credits", async () => {
  const upstream = await serve(jsonReply({ data: [{ b64_json: 'AAAA' }] }), 'app-generate-image');
  const generateImage = (size: string, more?: Partial<OperationContext>) =>
    call('generateImage', { prompt: 'Rose', size }, more);
  // Each size breaks the pattern differently: no 'x', two digits, and five digits, where three or
  // four are required.
  for (const size of ['1024', '12x12', '10240x1024'])
    await expect(generateImage(size)).rejects.toThrow('size must look like');
  await expect(generateImage('auto', { meter: undefined })).rejects.toMatchObject({ code: 'ai_billing_unavailable' });

  expect(await generateImage('1536x1024', { meter: { ...meter, planCode: 'pro' } })).toMatchObject({
    used: 1,
    cap: 30,
  });
  expect(await generateImage('auto', { meter: { ...meter, owner: { kind: 'public', id: 'g1' } } })).toMatchObject({
    cap: 50,
  });
  // Two recorded bodies for six calls: the refused sizes and the call without a meter never
  // reached the image provider.
  expect(upstream.bodies().map(body => body.size)).toEqual(['1536x1024', 'auto']);
  expect(await db.select().from(imageGenerations)).toMatchObject([
    { ownerId: 'ada' },
    { ownerId: null, pool: 'public' },
  ]);
  expect(await readCharges()).toEqual([]);
});
