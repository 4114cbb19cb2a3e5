import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openPlatformData } from '#test/support/data/platform-data.ts';
import { db } from '../db/db.ts';
import { geocodeCache } from '../db/schema.ts';
import { Geocoder } from './geocoder.ts';

type Answer = readonly [status: number, body: unknown];

/** A server that always sends the same response and records its requests. */
async function startService(answer: Answer) {
  const service = { answer, asked: [] as string[], headers: {} as IncomingMessage['headers'] };
  const server = createServer((request, response) => {
    service.asked.push(request.url ?? '');
    service.headers = request.headers;
    const [status, body] = service.answer;
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done));
  const close = () => {
    server.close();
    server.closeAllConnections();
  };
  return Object.assign(service, { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close });
}

const place = (name: string, more: object = {}) => ({ display_name: name, lat: '1.5', lon: 2, type: 'city', ...more });

let data: ReturnType<typeof openPlatformData>;
let common: Awaited<ReturnType<typeof startService>>;
let own: typeof common;
beforeEach(async () => {
  data = openPlatformData();
  common = await startService([200, [place('common')]]);
  own = await startService([200, [place('own')]]);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  for (const { close } of [common, own, data]) close();
});

const geocoder = (spacingMs = 0) => new Geocoder({ defaultBaseUrl: common.url, spacingMs });
const names = async (query: string, using = geocoder()) => (await using.geocodePlace(query)).map(({ name }) => name);

test('a place is fetched once, whatever the limit, case and spacing of the query', async () => {
  const unusable = [null, place('x', { lon: undefined }), place('x', { lat: '' }), place('x', { lat: null })];
  const rows = ['a', 'b', 'c', 'd', 'e', 'f'].map((name, index) =>
    place(name, index === 0 ? { importance: '0.5' } : {}),
  );
  common.answer = [200, [...unusable, { ...rows[0], type: 1, class: 'place' }, ...rows.slice(1)]];
  const found = await geocoder().geocodePlace('  Bad   Ischl ', { limit: 1, language: ' DE ' });
  expect(found).toEqual([{ name: 'a', lat: 1.5, lng: 2, type: 'place', importance: 0.5 }]);
  expect(await geocoder().geocodePlace('bad ischl', { limit: 9, language: 'de' })).toHaveLength(5);
  expect(common.asked).toEqual(['/search?format=json&q=Bad%20%20%20Ischl&limit=5&accept-language=DE']);
  expect(common.headers).toMatchObject({
    accept: 'application/json',
    'user-agent': expect.stringMatching(/^kivo-geocoder\/1\.0 \(\+https:/),
  });
  expect(await geocoder().geocodePlace('  ')).toEqual([]);
  expect(common.asked).toHaveLength(1);
});

test.each<Answer>([
  [404, { error: 'Unable to geocode' }],
  [200, { error: 'Unable to geocode' }],
  [200, []],
])('the response %i %j is cached as an unknown place', async (...answer) => {
  common.answer = answer;
  expect(await names('x')).toEqual([]);
  common.answer = [200, [place('late')]];
  expect(await names('x')).toEqual([]);
});

test.each<[...Answer, string]>([
  [503, '', 'geocoder upstream nominatim HTTP 503'],
  [404, 'gone', 'geocoder upstream nominatim HTTP 404'],
  [200, { error: 'rate limit' }, 'geocoder upstream nominatim answered no list of places'],
  [200, '<p>', 'is not valid JSON'],
])('the response %i %j is an error and is not cached', async (status, body, message) => {
  vi.stubEnv('GEOCODER_BASE_URL', `${common.url}/`);
  common.answer = [status, body];
  await expect(names('x')).rejects.toThrow(message);
  common.answer = [200, [place('found')]];
  expect(await names('x')).toEqual(['found']);
});

test('the configured service is tried first, and the public fallback never gets the key', async () => {
  vi.stubEnv('GEOCODER_BASE_URL', own.url);
  vi.stubEnv('GEOCODER_API_KEY', ' k&y ');
  expect(await names('x')).toEqual(['own']);
  expect(own.asked[0]).toContain('&key=k%26y');
  own.answer = [500, ''];
  expect(await names('y')).toEqual(['common']);
  expect(common.asked[0]).not.toContain('key');
  own.answer = [200, []];
  expect(await names('y')).toEqual(['common']);
  const kept = await db.select({ provider: geocodeCache.provider }).from(geocodeCache).orderBy(geocodeCache.key);
  expect(kept.map(({ provider }) => provider)).toEqual(['custom', 'nominatim-fallback']);
});

test('an unreadable cache entry is fetched again', async () => {
  await names('x');
  await db.update(geocodeCache).set({ results: '{' });
  common.answer = [200, [place('again')]];
  expect(await names('x')).toEqual(['again']);
  expect(await names('x')).toEqual(['again']);
  expect(common.asked).toHaveLength(2);
});

test('requests are rate-limited across callers, and a failure does not block the queue', async () => {
  const patient = geocoder(100);
  const starts: number[] = [];
  const send = fetch;
  const clock = vi.spyOn(performance, 'now');
  vi.spyOn(globalThis, 'fetch').mockImplementation((...request) => {
    // Use the time that the geocoder read: a busy machine may pause right afterwards.
    starts.push(clock.mock.results.at(-1)?.value);
    return send(...request);
  });
  common.answer = [500, ''];
  const first = names('a', patient);
  await expect(first).rejects.toThrow();
  common.answer = [200, []];
  await Promise.all(['b', 'c'].map(query => names(query, patient)));
  const gaps = starts.slice(1).map((time, index) => time - (starts[index] ?? 0));
  expect(gaps).toHaveLength(2);
  for (const gap of gaps) expect(gap).toBeGreaterThan(98);
});
