import type { lookup } from 'node:dns';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { db } from '#infra/db/db.ts';
import { appVersions } from '#infra/db/schema.ts';
import { type NetFetchInit, netFetch } from '#infra/net-fetch.ts';
import { defaultEnvSpec, upsertEnvSpec } from '#modules/apps/env-specs/env-specs.ts';
import type { NetworkPolicy } from '#platform/dsl/env-spec.ts';
import { runOperation } from '#platform/operations/operation.ts';
import { addApp, addUser, openPlatformData } from '#test/support/data/platform-data.ts';
import { startHttpsServer } from '#test/support/host/https-server.ts';
import { createHttpRequest } from './http.ts';
import { hostMatchesPattern, isBlockedHost } from './http-hosts.ts';

let server: Awaited<ReturnType<typeof startHttpsServer>>;
/**
 * Must be assigned before a test sends anything, and it keeps its value until the next assignment.
 */
let answer: (request: IncomingMessage, response: ServerResponse) => void;
beforeAll(async () => {
  // The arrow function reads `answer` at each request. Passing `answer` itself would hand over
  // `undefined`, as no test has run yet.
  server = await startHttpsServer((request, response) => answer(request, response));
});
afterAll(() => server.close());

let data: ReturnType<typeof openPlatformData>;
beforeEach(async () => {
  // Proxy settings of the machine running the tests would divert the requests. `undefined` removes
  // a variable instead of emptying it.
  for (const name of ['https_proxy', 'HTTPS_PROXY', 'no_proxy', 'NO_PROXY']) vi.stubEnv(name, undefined);
  data = openPlatformData();
  await addApp('app', await addUser('ada'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  data.close();
});

/** Fake DNS records. */
const addresses: Record<string, string[]> = {
  'inside.example.org': ['10.0.0.5'],
  'both.example.org': ['203.0.113.7', '::ffff:127.0.0.1'],
};
const resolve = ((hostname: string, _: object, callback: (error: null, found: object[]) => void) =>
  callback(
    null,
    (addresses[hostname] ?? ['203.0.113.7']).map(address => ({ address, family: 4 })),
  )) as unknown as typeof lookup;

/** Sends every request that passes the operation's checks to the test server. */
const fetchFromServer = (url: string | URL | Request, { lookup, ...init }: NetFetchInit = {}) =>
  netFetch(url, {
    ...init,
    // The operation's lookup runs first and its error is passed on, so a blocked record still
    // fails the connection. Only the address is replaced, whatever the fake records say.
    lookup: (hostname, options, callback) =>
      lookup?.(hostname, options, error => callback(error, [{ address: '127.0.0.1', family: 4 }])),
  });

const request = createHttpRequest({ resolve, fetch: fetchFromServer });
/**
 * The port is part of the URL, so an allowlist entry without a port has to match by host name
 * alone.
 */
const at = (host: string, path = '/') => `https://${host}:${server.port}${path}`;
const call = (params: object) =>
  runOperation({ name: 'platform.http.request', ...request }, params, { tenantId: 'ada', appId: 'app' });

/**
 * Stores an env spec with the given policy, then version 1 of the app, which refers to that spec
 * by `envSpecId`. Tests that don't call this can still reach api.example.org, but can't use secret
 * headers.
 */
async function useNetwork(network: NetworkPolicy, secretsRefs: string[] = []) {
  const { image, runtime } = defaultEnvSpec();
  const spec = { image: { ...image, setup: JSON.stringify(network) }, runtime: { ...runtime, network, secretsRefs } };
  const env = await upsertEnvSpec({ tenantId: 'ada', appId: 'app', spec });
  const row = { id: env.id, ownerId: 'ada', appId: 'app', versionNumber: 1, spec: {}, source: 'builder' } as const;
  await db.insert(appVersions).values({ ...row, envSpecId: env.id, createdAt: new Date(0) });
}

// Fifty calls start together and each reply is held back for 50 ms, so the requests overlap. With
// 20 at a time they go through in about three rounds of 20, 20 and 10. The calls over the limit
// wait and still succeed.
test('concurrent requests of one app are limited', async () => {
  let open = 0;
  let peak = 0;
  answer = (_, response) => {
    peak = Math.max(peak, ++open);
    setTimeout(() => {
      // Counted down before the reply ends, because the end of the reply frees a place for the
      // next request. In the other order the peak could come out too high.
      open--;
      response.end('x');
    }, 50);
  };
  const calls = Array.from({ length: 50 }, () => call({ url: at('api.example.org') }));
  for (const result of await Promise.all(calls)) expect(result).toMatchObject({ ok: true, body: 'x' });
  expect(peak).toBeLessThanOrEqual(20);
});

test.each([
  ...['localhost', 'LOCALHOST.', 'a.localhost', '127.1', '0x7f000001', '2130706433', '0.0.0.0', '10.1.2.3'],
  ...['169.254.169.254', '172.31.0.1', '192.168.1.1', '[::]', '[::1]', '[fd00::5]', '[fe80::1]', '[::ffff:10.0.0.1]'],
  ...['[::127.0.0.1]', 'metadata.google.internal', '100.64.0.0', '100.127.255.255', '[feff::1]'],
])('the host %s is blocked', host => {
  expect(isBlockedHost(new URL(`https://${host}/`).hostname)).toBe(true);
});

test.each(['172.32.0.1', '100.128.0.0', '8.8.8.8', '[2001:db8::1]', 'localhost.example.org', 'fd.example.org'])(
  'the host %s is not',
  host => expect(isBlockedHost(new URL(`https://${host}/`).hostname)).toBe(false),
);

test.each([
  ['a.org', 'a.org', true],
  ['a.org:8443', ' A.org. ', true],
  ['a.org:8443', 'a.org:8443', true],
  ['a.org', 'a.org:8443', false],
  ['a.org:8443', 'https://a.org:8443/path', true],
  ['a.org', 'https://a.org:8443', false],
  ['x.y.a.org:1', '*.a.org', true],
  ['a.org', '*.a.org', false],
  ['evila.org', '*.a.org', false],
  ['a.org', '', false],
  ['a.org', 'mailto://', false],
])('the host %s against the pattern %j: %s', (host, pattern, matches) => {
  expect(hostMatchesPattern(new URL(`https://${host}`).hostname, host, pattern)).toBe(matches);
});

test('a request carries query, headers and body, and the response is parsed by content type', async () => {
  answer = async (request, response) => {
    const { method, url, headers } = request;
    response.setHeader('content-type', 'application/problem+json');
    response.setHeader('content-encoding', 'gzip');
    response.end(gzipSync(JSON.stringify({ method, url, type: headers['content-type'], body: await text(request) })));
  };
  // The `q` in the URL is replaced by the one in `query`, `n` is appended and the null `x` is left
  // out, so `?q=old` becomes `?q=a+b&n=2`.
  const url = at('api.example.org', '/x?q=old');
  const sent = { url, method: 'POST', query: { q: 'a b', n: 2, x: null }, body: { a: 1 } };
  const result = await call(sent);
  expect(result).toEqual({
    ok: true,
    status: 200,
    statusText: 'OK',
    url: at('api.example.org', '/x?q=a+b&n=2'),
    contentType: 'application/problem+json',
    body: { method: 'POST', url: '/x?q=a+b&n=2', type: 'application/json', body: '{"a":1}' },
    bodyType: 'json',
    parseError: null,
    error: null,
    truncated: false,
  });
  // A content type given by the caller is kept, whatever the case of its name. The default is set
  // only when there is none, as in the DELETE below.
  expect(await call({ url, method: 'PUT', body: 'é', headers: { 'Content-Type': 'text/x' } })).toMatchObject({
    body: { type: 'text/x', body: 'é' },
  });
  expect(await call({ url, method: 'DELETE', body: 'x' })).toMatchObject({
    body: { type: 'text/plain; charset=utf-8', body: 'x' },
  });
});

// Zero bytes are not a valid gzip stream, so handing the empty body to a decompressor as if it
// were complete could turn a successful reply into an error.
test.each(['gzip', 'br', 'deflate'])('an empty response with content-encoding %s succeeds', async encoding => {
  answer = (_, response) => void response.writeHead(201, { 'content-encoding': encoding }).end();
  expect(await call({ url: at('api.example.org', '/'), method: 'POST' })).toMatchObject({ ok: true, status: 201 });
});

// `aé€` takes 1 + 2 + 3 = 6 bytes, so a limit of 5 cuts into the last character, which becomes a
// single U+FFFD. `aé` takes exactly 3 bytes, and reaching the limit without exceeding it isn't
// truncation. A blank JSON body becomes null, while an empty text body stays an empty string.
test.each([
  [404, 'application/json', '{"a":1}', {}, { ok: false, body: { a: 1 }, error: 'HTTP 404 Not Found' }],
  [999, 'text/plain', 'no', {}, { ok: false, status: 999, body: 'no' }],
  [200, 'application/json', '<p>', { responseType: 'text' }, { ok: true, body: '<p>', bodyType: 'text' }],
  [200, 'application/x-ndjson', '{}\n{}', {}, { ok: true, bodyType: 'text' }],
  [200, 'application/json', ' \n', {}, { ok: true, body: null, bodyType: 'empty' }],
  [200, 'text/plain', '', {}, { ok: true, body: '', bodyType: 'empty' }],
  [200, 'text/plain', 'aé€', { maxBytes: 5 }, { ok: true, body: 'aé\ufffd', truncated: true }],
  [200, 'text/plain', 'aé', { maxBytes: 3 }, { ok: true, body: 'aé', truncated: false }],
  [200, 'text/plain', 'x'.repeat(1e6), { method: 'HEAD' }, { ok: true, body: null, bodyType: 'empty' }],
  [204, 'text/plain', '', {}, { ok: true, status: 204, body: '', bodyType: 'empty' }],
])('a %i response of type %s', async (status, type, body, params, result) => {
  answer = (_, response) => response.writeHead(status, { 'content-type': type }).end(body);
  expect(await call({ url: at('api.example.org'), ...params })).toMatchObject(result);
});

// A byte order mark outranks the declared charset, as the `feff` row shows. An unknown charset
// doesn't fail the request: the bytes of that row aren't valid UTF-8 and are still read as Latin
// letters. The name of the parameter may have any case and its value may be quoted.
test.each([
  ['text/html; charset=iso-8859-2', 'b3f364bc', 'łódź'],
  ['application/json;Charset="ISO-8859-1"', '224dfc6c6c657222', 'Müller'],
  ['text/plain; charset=utf-8', 'feff65e5', '日'],
  ['text/plain; charset=odd', '4772f6df65', 'Größe'],
  ['text/plain', '4772c3b6c39f65', 'Größe'],
])('a reply of type %s with the bytes %s is read as %s', async (type, hex, body) => {
  answer = (_, response) => response.writeHead(200, { 'content-type': type }).end(Buffer.from(hex, 'hex'));
  expect(await call({ url: at('api.example.org') })).toMatchObject({ body });
});

// 9007199254740991 is the largest safe integer and stays a number, while 9007199254740993 would be
// rounded to an even neighbour and is kept as its digits. Numbers written with an exponent or a
// fraction stay numbers, even if digits are lost.
test('JSON integers that a number would round are strings', async () => {
  const json = '{"ids":[9007199254740991,9007199254740993,-10000000000000000000],"n":1e300,"x":0.1234567890123456789}';
  answer = (_, response) => response.writeHead(200, { 'content-type': 'application/json' }).end(json);
  expect(await call({ url: at('api.example.org') })).toMatchObject({
    body: { ids: [9007199254740991, '9007199254740993', '-10000000000000000000'], n: 1e300, x: 0.12345678901234568 },
  });
});

// The status stays 200 but `ok` is false, and the unparsed text is returned as the body so that
// the app can still look at it. `error` repeats `parseError`.
test('invalid JSON is reported in the result', async () => {
  answer = (_, response) => response.end('{"a":');
  const result = await call({ url: at('api.example.org'), responseType: 'json' });
  const parseError = expect.stringMatching(/^response body is not valid JSON: ./);
  expect(result).toMatchObject({ ok: false, status: 200, body: '{"a":', bodyType: 'text', parseError });
  expect(result).toHaveProperty('error', (result as { parseError: string }).parseError);
});

test('network errors and timeouts are results, including an endless body', async () => {
  const url = at('api.example.org');
  const timeout = { ok: false, status: 0, statusText: 'Timeout', url, bodyType: 'empty', body: null };
  const error = 'platform.http.request timed out after 150ms';
  // Never replies, so the time runs out before there are any headers.
  answer = () => undefined;
  expect(await call({ url, timeoutMs: 150 })).toMatchObject({ ...timeout, error });
  // Sends the headers and then a byte every 40 ms without end. A limit on idle time would never be
  // reached, so the 150 ms must bound the reading as a whole.
  answer = (_, response) => {
    response.write('a');
    const drip = setInterval(() => response.write('a'), 40);
    // The interval would otherwise go on writing after the client has given up.
    response.on('close', () => clearInterval(drip));
  };
  expect(await call({ url, timeoutMs: 150 })).toMatchObject({ ...timeout, error });
  answer = request => request.socket.destroy();
  expect(await call({ url })).toMatchObject({ status: 0, statusText: 'Fetch Error', error: 'other side closed' });
  // Promises 100 bytes, sends one and drops the connection. The delay lets the headers arrive
  // first, so the failure happens while the body is being read.
  answer = (request, response) => {
    response.writeHead(200, { 'content-length': 100 }).write('a');
    setTimeout(() => request.socket.destroy(), 50);
  };
  expect(await call({ url })).toMatchObject({ ok: false, statusText: 'Fetch Error' });
});

// The parameters of a row replace the defaults below, so rows without a URL go to api.example.org.
// The second URL has two faults and is refused for its protocol, which is checked first. `127.1`
// is reported in its parsed form. For both.example.org one blocked address is enough, although the
// other is public.
test.each([
  [{ url: 'nowhere' }, 'url must be an absolute URL'],
  [{ url: 'http://u:p@api.example.org' }, 'only supports https URLs'],
  [{ url: 'https://u@api.example.org' }, 'URL credentials are not allowed'],
  [{ url: 'https://127.1/' }, "blocked host '127.0.0.1'"],
  [{ url: 'https://inside.example.org/' }, "blocked host 'inside.example.org'"],
  [{ url: 'https://both.example.org/' }, "blocked host 'both.example.org'"],
  [{ headers: { Authorization: 'x' } }, "plain header 'Authorization' is not allowed; use secretHeaders"],
  [{ headers: { Host: 'x' } }, "header 'Host' is not allowed"],
  [{ headers: { 'a b': 'x' } }, "invalid header name 'a b'"],
  [{ headers: { a: 'x\ny' } }, "header 'a' has a value that can't be sent"],
  [{ secretHeaders: { a: { secretRef: 'key' } } }, "secretHeaders require env network.mode='allowlist'"],
  [{ body: 'x' }, 'GET requests cannot include body'],
])('%j is refused: %s', async (params, reason) => {
  // A refused request must not reach the server at all.
  answer = () => expect.unreachable();
  await expect(call({ url: at('api.example.org'), secretHeaders: {}, ...params })).rejects.toThrow(reason);
});

test('the network policy applies to the first URL and to every redirect', async () => {
  const allowlist = ['api.example.org'];
  await useNetwork({ mode: 'allowlist', allowlist });
  // Each redirect target comes with the reason for its refusal. An allowed name in the path, as in
  // `//api.example.org/`, must not be taken for the host.
  const targets = {
    [at('other.example.org')]: `host 'other.example.org:${server.port}' is not in env network.allowlist`,
    [at('other.example.org', '//api.example.org/')]: `host 'other.example.org:${server.port}' is not in`,
    'https://127.0.0.1//api.example.org/': "blocked host '127.0.0.1'",
    'https://169.254.169.254/': "blocked host '169.254.169.254'",
    'http://api.example.org/': 'only supports https URLs',
  };
  for (const [location, reason] of Object.entries(targets)) {
    answer = (_, response) => response.writeHead(302, { location }).end();
    await expect(call({ url: at('api.example.org') })).rejects.toThrow(reason);
    if (location.startsWith('https')) await expect(call({ url: location })).rejects.toThrow(reason);
  }
  // Double slashes and an address in the query are plain data here, and the server must receive
  // them unchanged.
  const path = '//v1//x?to=//127.0.0.1';
  answer = ({ url }, response) => response.end(url);
  expect(await call({ url: at('api.example.org', path) })).toMatchObject({ body: path });
  // Each reply redirects again, so the request has to be given up at some point. That is reported
  // as a network failure, not thrown as a refusal.
  answer = (_, response) => response.writeHead(302, { location: '/again' }).end();
  expect(await call({ url: at('api.example.org') })).toMatchObject({ statusText: 'Fetch Error', status: 0 });
});

test('a redirect may name its target in plain UTF-8', async () => {
  // Node writes header strings as Latin-1, one byte per character, so this puts the raw UTF-8
  // bytes on the wire.
  const location = Buffer.from('/日本?é').toString('latin1');
  answer = ({ url }, response) => (url === '/' ? response.writeHead(302, { location }) : response).end(url);
  expect(await call({ url: at('api.example.org') })).toMatchObject({ body: encodeURI('/日本?é') });
});

test("requests use the environment's proxy, unless the name resolves locally to a blocked address", async () => {
  const requested: (string | undefined)[] = [];
  // Notes which host the client asks for, then connects the tunnel to the test server whatever the
  // name. The 200 reply has to come before the piped bytes, as the client starts TLS only after
  // it.
  const proxy = createServer().on('connect', ({ url }, socket) => {
    requested.push(url);
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    socket.pipe(connect(server.port, '127.0.0.1')).pipe(socket);
  });
  await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done));
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  const unknown = Object.assign(new Error('getaddrinfo ENOTFOUND'), { syscall: 'getaddrinfo' });
  // Only names in the table resolve. Others fail as on a network where the proxy alone can look up
  // outside names.
  const resolveSome = ((hostname: string, options: object, callback: (error: Error | null) => void) =>
    hostname in addresses ? resolve(hostname, options, callback) : callback(unknown)) as typeof lookup;
  // The default `fetch` is used, since the one above supplies its own address.
  const throughProxy = createHttpRequest({ resolve: resolveSome });
  const ask = (url: string) =>
    runOperation({ name: 'platform.http.request', ...throughProxy }, { url }, { tenantId: 'ada', appId: 'app' });

  answer = (_, response) => response.end('yes');
  expect(await ask(at('api.example.org'))).toMatchObject({ ok: true, body: 'yes', url: at('api.example.org') });
  await expect(ask(at('inside.example.org'))).rejects.toThrow("blocked host 'inside.example.org'");
  // The blocked name was refused before the proxy heard of it, so only the first request is
  // listed.
  expect(requested).toEqual([`api.example.org:${server.port}`]);
  // Without the proxy the name has to resolve locally, so the failed lookup now ends the request.
  vi.stubEnv('NO_PROXY', 'api.example.org');
  expect(await ask(at('api.example.org'))).toMatchObject({ error: 'getaddrinfo ENOTFOUND' });
  proxy.close();
});

test('network mode none blocks all requests', async () => {
  await useNetwork({ mode: 'none' });
  await expect(call({ url: at('api.example.org') })).rejects.toThrow("blocked by env network.mode='none'");
});

test('secrets go into headers of the first origin only', async () => {
  await useNetwork({ mode: 'allowlist', allowlist: ['*.example.org'] }, ['mail.relay-eu', 'unset', 'odd']);
  // The variable name is the secretRef in upper case with `.` and `-` turned into `_`, so
  // `mail.relay-eu` is read from `MAIL_RELAY_EU` after the common prefix.
  vi.stubEnv('KIVO_APP_SECRET_MAIL_RELAY_EU', 's3cret');
  vi.stubEnv('KIVO_APP_SECRET_ODD', 's3\ncret');
  const seen: unknown[] = [];
  answer = ({ headers, url }, response) => {
    seen.push([headers.host?.split(':')[0], headers.authorization, headers['x-key'], headers['x-plain']]);
    // The path leads from one.example.org to the same origin, then to two.example.org and back
    // again.
    const next = { '/': '/same', '/same': at('two.example.org', '/other'), '/other': at('one.example.org', '/end') };
    const location = next[url as keyof typeof next];
    response.writeHead(location ? 307 : 200, location ? { location } : {}).end();
  };
  const secret = { secretRef: 'mail.relay-eu' };
  const secretHeaders = { Authorization: { ...secret, prefix: 'Bearer ' }, 'X-Key': { ...secret, suffix: '!' } };
  // The plain `x-key` has the same name as a secret header and must lose to it.
  const headers = { 'x-key': 'plain', 'X-Plain': 'p' };
  const url = at('one.example.org');
  expect(await call({ url, headers, secretHeaders })).toMatchObject({ ok: true, url: at('one.example.org', '/end') });
  // The secrets survive the redirect within the origin and are gone from the third request on,
  // even back at one.example.org. The plain `X-Plain` goes along everywhere.
  expect(seen).toEqual([
    ['one.example.org', 'Bearer s3cret', 's3cret!', 'p'],
    ['one.example.org', 'Bearer s3cret', 's3cret!', 'p'],
    ['two.example.org', undefined, undefined, 'p'],
    ['one.example.org', undefined, undefined, 'p'],
  ]);

  // Three different failures: a name the env spec doesn't list, a listed one without a variable,
  // and one whose value contains a line break.
  const refusalOf = (secretRef: string) => call({ url, secretHeaders: { a: { secretRef } } });
  await expect(refusalOf('other')).rejects.toThrow("secretRef 'other' is not listed in env runtime.secretsRefs");
  await expect(refusalOf('unset')).rejects.toThrow(
    "secretRef 'unset' is configured but KIVO_APP_SECRET_UNSET is not set",
  );
  await expect(refusalOf('odd')).rejects.toThrow("header 'a' has a value that can't be sent");
});
