// An app's only access to external web services. A request refused by policy throws; network errors and error statuses
// are returned as results.
import { lookup } from 'node:dns';
import { z } from 'zod';
import { KeyedQueue } from '#base/keyed-queue.ts';
import { isPlainRecord } from '#base/records.ts';
import { readLimitedBytes } from '#infra/limited-body.ts';
import { netFetch } from '#infra/net-fetch.ts';
import { getCurrentEnvSpec } from '#modules/apps/env-specs/env-specs.ts';
import { defineOperation } from '#platform/operations/operation.ts';
import { decodeText } from '../rarezaz/decode-text.ts';
import { EMPTY_BODY, parseResponseBody } from './http-body.ts';
import { applySecretHeaders, buildHeaders } from './http-headers.ts';
import { assertAllowedUrl, assertNetworkAllows, guardedLookup, RequestRefused } from './http-hosts.ts';

const DEFAULT_TIMEOUT_MS = 10_000;
const MAX_TIMEOUT_MS = 30_000;
const DEFAULT_MAX_BYTES = 256 * 1024;
/**
 * With `MAX_REQUESTS` at once, the responses of one app can take up to 20 × 10 MiB = 200 MiB.
 */
const HARD_MAX_BYTES = 10 * 1024 * 1024;
/** Concurrent requests per app. Each may buffer the maximum response, and an app can start thousands at once. */
const MAX_REQUESTS = 20;
/**
 * Belongs to the module, so all operations made by `createHttpRequest` share one limit per app.
 */
const requestsByApp = new KeyedQueue(MAX_REQUESTS);

const SECRET_REF_RE = /^[A-Za-z][A-Za-z0-9_.-]{0,127}$/;

/**
 * Holds only the name of a secret. The value is filled in on the server, between the prefix and
 * the suffix: `Bearer ` and a secret `abc` give `Bearer abc`.
 */
const SecretHeader = z.object({
  secretRef: z.string().regex(SECRET_REF_RE, {
    error: "secretRef must start with a letter and contain only letters, numbers, '_', '.', '-'",
  }),
  prefix: z.string().max(128).optional(),
  suffix: z.string().max(128).optional(),
});

type QueryValue = string | number | boolean | null;
/**
 * `typeof null` is 'object', so null needs its own test.
 */
const isQueryValue = (value: unknown) => value === null || ['string', 'number', 'boolean'].includes(typeof value);

/** There may be thousands of parameters, and `z.record` would hold up other apps for a tenth of a second. */
export const QueryParams = z.custom<Readonly<Record<string, QueryValue>>>(query => {
  if (!isPlainRecord(query)) return false;
  for (const name in query) if (!isQueryValue(query[name])) return false;
  return true;
}, 'expected strings, numbers, booleans or null');

/**
 * A null body means no body, so a bare JSON `null` can't be sent. The string 'null' would go out
 * as text unless the caller sets a content type.
 */
const HttpRequest = z.object({
  url: z.string().min(1).max(4096),
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD']).default('GET'),
  query: QueryParams.default({}),
  headers: z.record(z.string(), z.string().max(8192)).default({}),
  secretHeaders: z.record(z.string(), SecretHeader).default({}),
  body: z.union([z.string(), z.record(z.string(), z.unknown()), z.array(z.unknown()), z.null()]).default(null),
  responseType: z.enum(['auto', 'json', 'text']).default('auto'),
  timeoutMs: z.int().min(1).max(MAX_TIMEOUT_MS).default(DEFAULT_TIMEOUT_MS),
  maxBytes: z.int().min(1).max(HARD_MAX_BYTES).default(DEFAULT_MAX_BYTES),
});

/**
 * Successes, error statuses and network failures share this shape. `error` is null exactly when
 * `ok` is true.
 */
const HttpResult = z.object({
  ok: z.boolean(),
  /** 0 when there was no response. */
  status: z.int(),
  statusText: z.string(),
  url: z.string(),
  contentType: z.string().nullable(),
  body: z.unknown(),
  bodyType: z.enum(['json', 'text', 'empty']),
  parseError: z.string().nullable(),
  error: z.string().nullable(),
  truncated: z.boolean(),
});
type HttpResult = z.infer<typeof HttpResult>;

/** The DNS resolver and `fetch` can be injected for tests. */
export const createHttpRequest = ({ resolve = lookup, fetch = netFetch } = {}) =>
  defineOperation({
    description:
      "Call an outside web API over https. Use this instead of fetch, which an app's own operations can't reach. Controlled by the app's network policy, with a time limit (timeoutMs), a cap on the response (maxBytes) and headers whose values are secrets of the environment (secretHeaders: {name: {secretRef, prefix?, suffix?}}). Returns {ok, status, statusText, url, contentType, body, bodyType, parseError, error, truncated}; error statuses and network failures are results with ok false, not exceptions.",
    paramsSchema: HttpRequest,
    outputSchema: HttpResult,
    // The checks, the headers and the body are done before the request joins the queue, so a
    // refused one takes no place there. The policy is read once and also applies to the redirects
    // of this request.
    async handler(request, { tenantId, appId }): Promise<HttpResult> {
      const url = buildUrl(request.url, request.query);
      assertAllowedUrl(url);
      const { network, secretsRefs } = (await getCurrentEnvSpec(tenantId, appId)).spec.runtime;
      assertNetworkAllows(url, network);
      const secretNames = Object.keys(request.secretHeaders);
      // In open mode a secret could be sent to any public host. Mode 'none' has already been
      // refused above.
      if (secretNames.length > 0 && network.mode !== 'allowlist') {
        throw new RequestRefused("platform.http.request secretHeaders require env network.mode='allowlist'");
      }
      const headers = buildHeaders(request.headers);
      // Comes after the plain headers, so that a secret replaces a plain header of the same name.
      applySecretHeaders(headers, request.secretHeaders, secretsRefs);
      const body = encodeBody(request, headers);

      // Once redirected to another origin, no request gets the secrets, not even one that leads back.
      let hasLeft = false;
      const send = (signal: AbortSignal) =>
        fetch(url, {
          method: request.method,
          headers,
          body,
          signal,
          lookup: guardedLookup(resolve),
          // Runs for the first request and for each redirect, before it is sent. A refusal thrown
          // here stops the chain. The origin includes the scheme and the port, so another port on
          // the same host also counts as leaving.
          onRequest(target, sent) {
            assertAllowedUrl(target);
            assertNetworkAllows(target, network);
            hasLeft ||= target.origin !== url.origin;
            if (hasLeft) for (const name of secretNames) sent.delete(name);
          },
        });
      // The timeout starts inside `exchange`, so waiting in the queue doesn't use it up.
      return requestsByApp.run(appId, () => exchange(url, request, send));
    },
  });

export const httpRequest = createHttpRequest();

/**
 * Sends the request and reads the reply, each within `timeoutMs`, so with the default of 10
 * seconds a call may take up to about 20. Refusals are thrown and other failures become a result.
 */
async function exchange(
  url: URL,
  request: z.infer<typeof HttpRequest>,
  send: (signal: AbortSignal) => Promise<Response>,
): Promise<HttpResult> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), request.timeoutMs);
  try {
    const response = await send(limit.signal);
    // Reading the body gets a fresh timeout.
    timer.refresh();
    // The `await` matters: without it a failure while reading the body would bypass the `catch`,
    // and `finally` would stop the timer before the body is read.
    return await readResponse(response, request);
  } catch (failure) {
    // An error from the lookup or a redirect check may arrive wrapped by `fetch`, with the refusal
    // as its `cause`.
    const refusal = [failure, (failure as Error).cause].find(error => error instanceof RequestRefused);
    if (refusal) throw refusal;
    return describeNetworkFailure(url, failure, limit.signal.aborted ? request.timeoutMs : undefined);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * Merges `query` into the URL. A value replaces the parameter of that name, and null leaves the
 * URL's own one alone: `?q=old` with `{q: null}` stays as it is.
 */
function buildUrl(text: string, query: z.infer<typeof HttpRequest>['query']): URL {
  const url = URL.parse(text);
  if (!url) throw new RequestRefused('platform.http.request url must be an absolute URL');
  // Each change of `url.searchParams` would write the whole URL again, and there may be thousands.
  const parameters = new URLSearchParams(url.search);
  // Names added below needn't be recorded here, because a record holds each name once.
  const names = new Set(parameters.keys());
  let isChanged = false;
  for (const name in query) {
    const value = query[name];
    if (value === null) continue;
    isChanged = true;
    // `set` looks through all of them.
    parameters[names.has(name) ? 'set' : 'append'](name, String(value));
  }
  // Writing the query back can change its spelling, for example `%20` to `+`, so a URL without new
  // parameters is left untouched.
  if (isChanged) url.search = parameters.toString();
  return url;
}

/**
 * Adds a default content type to `headers`, so it must run after all other headers are set. Only
 * null counts as no body; an empty string is refused for GET and HEAD too.
 */
function encodeBody({ method, body }: z.infer<typeof HttpRequest>, headers: Headers): string | null {
  if (body === null) return null;
  if (method === 'GET' || method === 'HEAD') throw new RequestRefused(`${method} requests cannot include body`);
  const isText = typeof body === 'string';
  if (!headers.has('content-type')) {
    headers.set('content-type', isText ? 'text/plain; charset=utf-8' : 'application/json');
  }
  return isText ? body : JSON.stringify(body);
}

async function readResponse(
  response: Response,
  { method, maxBytes, responseType }: z.infer<typeof HttpRequest>,
): Promise<HttpResult> {
  const { status, statusText, url } = response;
  const contentType = response.headers.get('content-type');
  const common = { status, statusText, url, contentType };
  const isSuccess = status >= 200 && status < 300;
  const httpError = isSuccess ? null : `HTTP ${status} ${statusText}`;
  if (method === 'HEAD') {
    // Cancelling only rejects if the stream has already failed, and the body isn't needed.
    response.body?.cancel().catch(() => undefined);
    return { ok: isSuccess, ...common, ...EMPTY_BODY, error: httpError, truncated: false };
  }
  const { bytes, truncated } = await readLimitedBytes(response.body, maxBytes);
  // `text/html; Charset="ISO-8859-1"` gives `ISO-8859-1`. Without a charset the result is
  // undefined and the choice is left to `decodeText`.
  const charset = /;\s*charset\s*=\s*["']?([^\s"';]+)/i.exec(contentType ?? '')?.[1];
  const text = decodeText(bytes, { charset, truncated });
  const parsed = parseResponseBody(text, contentType, responseType);
  const { parseError } = parsed;
  // A body that can't be parsed makes even a 200 unsuccessful, and its message takes precedence
  // over that of the status.
  return { ok: isSuccess && parseError === null, ...common, ...parsed, error: parseError ?? httpError, truncated };
}

/**
 * `timedOutAfterMs` is undefined unless the time limit ended the request. The URL is the one first
 * requested, as there may be no response to take it from.
 */
function describeNetworkFailure(url: URL, failure: unknown, timedOutAfterMs: number | undefined): HttpResult {
  // `fetch` puts the real error in `cause`.
  const { message } = ((failure as Error).cause ?? failure) as Error;
  const timedOut = timedOutAfterMs !== undefined;
  return {
    ok: false,
    status: 0,
    statusText: timedOut ? 'Timeout' : 'Fetch Error',
    url: url.href,
    contentType: null,
    ...EMPTY_BODY,
    error: timedOut ? `platform.http.request timed out after ${timedOutAfterMs}ms` : message,
    truncated: false,
  };
}
