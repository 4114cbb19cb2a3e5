/*
 * Tests image generation at two levels: the endpoint client alone, through `call`, and the whole
 * path with quota, storage and recording, through `generate`. Both talk to a local server that
 * plays the provider and gives the listed replies in order, repeating the last. Each test has its
 * own platform data with one user and one app, and a provider is registered by `serve`, without
 * which `generate` is refused.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { db } from '#infra/db/db.ts';
import { files, imageGenerations } from '#infra/db/schema.ts';
import { jsonReply, plainReply, type Reply, startUpstream } from '#test/fakes/upstream.ts';
import { addProvider, setSetting } from '#test/support/data/metering.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { loadFileBytes } from '../apps/files/store.ts';
import { generateAppImage, type ImagePayer } from './generate-image.ts';
import { callImagesGenerations, type ImageCall, MAX_IMAGE_BYTES } from './images-endpoint.ts';

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
});
afterEach(() => data.close());

/**
 * Starts with the JPEG signature and is longer than the 12 bytes that sniffing needs. Latin-1
 * keeps each character one byte.
 */
const jpeg = Buffer.from('\xff\xd8\xff and the rest', 'latin1');
const inline = (bytes: Buffer, more: object = {}) =>
  jsonReply({ data: [{ b64_json: bytes.toString('base64') }], ...more });
/**
 * Points back to the same server, so the next reply in the list serves the file.
 */
const link: Reply = (response, request) =>
  jsonReply({ data: [{ url: `http://${request.headers.host}/file` }] })(response, request);
/**
 * Writes another mebibyte whenever the buffer drains and never ends, so the size error appears
 * only if the client stops reading by itself.
 */
const endless: Reply = response => {
  const writeMore = () => response.write(Buffer.alloc(1 << 20, 'A'));
  response.on('drain', writeMore);
  writeMore();
};

async function call(replies: Reply[], values: Partial<ImageCall> = {}) {
  const upstream = await startUpstream(...replies);
  // The path and a trailing slash are already there, to show that they are not doubled.
  const baseUrl = `${upstream.url}/v1/images/generations/`;
  return {
    upstream,
    result: await callImagesGenerations({ baseUrl, apiKey: 'sk-1', model: 'm', prompt: 'cat', ...values }),
  };
}

test('a provider that rejects response_format is asked again, and its link is fetched without the key', async () => {
  const rejection = jsonReply({ error: 'Unknown RESPONSE_FORMAT' }, 400);
  const { upstream, result } = await call([
    rejection,
    link,
    plainReply('?', 200, { 'content-type': 'Image/AVIF; a=b' }),
  ]);
  // The one-byte file is too short to sniff, so the declared type counts, in lower case and
  // without its parameter.
  expect(result).toMatchObject({ ok: true, mimeType: 'image/avif' });
  expect(upstream.requests.map(({ url, headers, body }) => [url, headers.authorization, body])).toEqual([
    ['/v1/images/generations', 'Bearer sk-1', '{"model":"m","prompt":"cat","n":1,"response_format":"b64_json"}'],
    ['/v1/images/generations', 'Bearer sk-1', '{"model":"m","prompt":"cat","n":1}'],
    ['/file', undefined, ''],
  ]);
});

// In the first case a good image waits as the second reply, so the failure proves that an
// unrelated 400 is not retried. In the second the provider rejects the field every time, and the
// call gives up after the second attempt.
test.each<[string, Reply[]]>([
  ['HTTP 400: bad key [redacted]', [jsonReply({ error: { message: 'bad key sk-1' } }, 400), inline(jpeg)]],
  ['HTTP 400', [plainReply('response_format', 400)]],
  ['the image provider returned a non-JSON response', [plainReply('<html>')]],
  ['the image provider returned no image data', [jsonReply({ data: [] })]],
  ['the image provider returned invalid base64 data', [jsonReply({ data: [{ b64_json: 'not*base64' }] })]],
  ['the image provider returned empty image data', [link, plainReply('')]],
  ['fetching the generated image failed (HTTP 404)', [link, plainReply('', 404)]],
  ['the generated image is unreasonably large', [link, endless]],
  ['the generated image is unreasonably large', [endless]],
  ['could not reach the image provider (fetch failed)', [response => response.destroy()]],
])('a call fails with %j', async (message, replies) => {
  expect((await call(replies)).result).toMatchObject({ ok: false, message });
});

test('the size limit is exact, and the timeout covers the download', async () => {
  const sized = async (bytes: number) => (await call([inline(Buffer.alloc(bytes))])).result.ok;
  // In Base64 20 MiB take about 26.7 MiB, which fits the reply limit of 30 MiB, so it is the check
  // on the decoded bytes that tells the two sizes apart.
  expect([await sized(MAX_IMAGE_BYTES), await sized(MAX_IMAGE_BYTES + 1)]).toEqual([true, false]);
  const { result } = await call([link, response => response.write('never ends')], { timeoutMs: 100 });
  expect(result).toEqual({ ok: false, message: 'the image provider timed out' });
});

const generate = (payer: ImagePayer, time = '2026-01-31T23:59Z') =>
  generateAppImage({ tenantId: 'ada', appId: 'app', prompt: 'cat', payer }, { now: new Date(time) });
const serve = async (...replies: Reply[]) =>
  addProvider('painter', { scope: 'app-generate-image', baseUrl: (await startUpstream(...replies)).url });

test('images are stored under their sniffed type, and successes count until the UTC month ends', async () => {
  const payer = { kind: 'user', id: 'ada', planCode: 'gold' } as const;
  // The cap of 1.9 acts as 1, as the result below shows.
  await setSetting('imagegen.config', { monthlyImages: { free: 1.9 } });
  await expect(generate(payer)).rejects.toMatchObject({ code: 'image_not_configured' });
  // The second reply declares PNG but holds a JPEG, and the stored name must end in `.jpg`.
  await serve(plainReply('', 500), inline(jpeg, { output_format: 'png' }));
  await expect(generate(payer)).rejects.toMatchObject({ code: 'image_generation_failed' });

  const { fileId, ...image } = await generate(payer);
  const name = `ai-image-${Date.parse('2026-01-31T23:59Z')}.jpg`;
  expect(image).toEqual({
    url: `/api/apps/app/file/${fileId}`,
    name,
    mimeType: 'image/jpeg',
    used: 1,
    remaining: 0,
    cap: 1,
  });
  expect((await loadFileBytes({ tenantId: 'ada', appId: 'app', fileId })).bytes).toEqual(jpeg);
  const message = expect.stringContaining('(1/1 used on the free plan)');
  await expect(generate(payer)).rejects.toMatchObject({ code: 'image_quota_exhausted', message });
  expect(await db.select().from(imageGenerations)).toMatchObject([
    { status: 'error', fileId: null },
    { status: 'ok', fileId },
  ]);
  expect(await generate(payer, '2026-02-01T00:00Z')).toMatchObject({ used: 1 });
});

// The user's image at 10:00 leaves the guests' cap of 1 untouched; the first guest's image then
// fills it until midnight UTC.
test('guests share a daily pool, and a full storage refuses first', async () => {
  const guest = { kind: 'public' } as const;
  await serve(inline(jpeg));
  await setSetting('imagegen.config', { publicDailyImages: 1 });
  await generate({ kind: 'user', id: 'ada' }, '2026-01-05T10:00Z');
  await generate(guest, '2026-01-05T10:00Z');
  await expect(generate(guest, '2026-01-05T23:00Z')).rejects.toThrow('(1/1 today)');
  await generate(guest, '2026-01-06T00:00Z');
  await setSetting('imagegen.config', { publicDailyImages: 0 });
  await expect(generate(guest)).rejects.toThrow('not available to guests');
  // Enlarges the stored rows without storing more bytes. The guest cap is still 0, so the storage
  // error proves that storage is checked before quota.
  await db.update(files).set({ size: 50 * 1024 * 1024 });
  await expect(generate(guest)).rejects.toMatchObject({ code: 'storage_cap_exceeded' });
});
