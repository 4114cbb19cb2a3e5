// The client of an OpenAI-style images endpoint.
import { errorMessage } from '#base/error-message.ts';
import { fieldAt, parseJson, recordsOf, textOf } from '#base/records.ts';
import { withoutSecret } from '#infra/debug.ts';
import { readErrorText, readLimitedBytes, readLimitedText } from '#infra/limited-body.ts';

export interface ImageCall {
  readonly baseUrl: string;
  readonly apiKey: string;
  readonly model: string;
  readonly prompt: string;
  readonly size?: string | undefined;
  /** Covers the whole call, including a second attempt and a download. */
  readonly timeoutMs?: number;
  readonly fetch?: typeof fetch;
}

export type ImageCallResult =
  | { readonly ok: true; readonly bytes: Uint8Array; readonly mimeType: string }
  | { readonly ok: false; readonly message: string; readonly status?: number };

export const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
/** Room for the largest image in Base64, also with escaped slashes and line breaks, and for the JSON around it. */
const MAX_REPLY_BYTES = MAX_IMAGE_BYTES * 1.5;
const DEFAULT_TIMEOUT_MS = 90_000;

const failure = (message: string, status?: number): ImageCallResult => ({
  ok: false,
  message,
  ...(status !== undefined && { status }),
});
const TOO_LARGE = failure('the generated image is unreasonably large');

/** Never throws. */
export async function callImagesGenerations(call: ImageCall): Promise<ImageCallResult> {
  // One signal goes to every request through the wrapped `fetch`, and aborting it also stops a
  // body that is still being read.
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), call.timeoutMs ?? DEFAULT_TIMEOUT_MS);
  try {
    // Without `await`, a rejection would skip the `catch`, and the timer would be cleared before
    // the work is done.
    return await generate(call, (url, init) => (call.fetch ?? fetch)(url, { ...init, signal: timeout.signal }));
  } catch (error) {
    // Must be asked first, since an aborted request rejects like any other failed one.
    if (timeout.signal.aborted) return failure('the image provider timed out');
    // The key is removed before the cut, which could otherwise leave part of it.
    const reason = withoutSecret(errorMessage(error), call.apiKey).slice(0, 200);
    return failure(`could not reach the image provider (${reason})`);
  } finally {
    // A running timer would keep a Node process alive.
    clearTimeout(timer);
  }
}

/**
 * Calls itself at most once, with `askForBase64` false, when a 400 reply mentions
 * `response_format`; the provider may then answer with a link. An undefined `size` disappears from
 * the JSON.
 */
async function generate(call: ImageCall, send: typeof fetch, askForBase64 = true): Promise<ImageCallResult> {
  const { baseUrl, apiKey, model, prompt, size } = call;
  const reply = await send(imagesGenerationsUrl(baseUrl), {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model, prompt, n: 1, size, ...(askForBase64 && { response_format: 'b64_json' }) }),
  });
  if (reply.ok) return readImage(reply, send);
  const text = await readErrorText(reply);
  // Some providers reject the field instead of ignoring it.
  if (askForBase64 && reply.status === 400 && /response_format/i.test(text)) return generate(call, send, false);
  return failure(upstreamErrorMessage(reply.status, text, apiKey), reply.status);
}

/**
 * Accepts a base with or without the endpoint's path and trailing slashes: `/v1/` and
 * `/v1/images/generations/` both become `/v1/images/generations`.
 */
const imagesGenerationsUrl = (baseUrl: string): string =>
  `${baseUrl.trim().replace(/\/*(\/images\/generations)?\/*$/, '')}/images/generations`;

function upstreamErrorMessage(status: number, body: string, apiKey: string): string {
  // Reads both `{error: {message}}` and `{error: text}`; a body that is neither leaves just the
  // status.
  const error = fieldAt(parseJson(body), 'error');
  const message = withoutSecret(textOf(fieldAt(error, 'message') ?? error), apiKey);
  return message ? `HTTP ${status}: ${message.slice(0, 300)}` : `HTTP ${status}`;
}

async function readImage(reply: Response, send: typeof fetch): Promise<ImageCallResult> {
  const { text, truncated } = await readLimitedText(reply.body, MAX_REPLY_BYTES);
  if (truncated) return TOO_LARGE;
  const body = parseJson(text);
  if (body === undefined) return failure('the image provider returned a non-JSON response');
  const [image] = recordsOf(fieldAt(body, 'data'));
  const [base64, url] = [textOf(image?.b64_json), textOf(image?.url)];
  if (base64) return decodeImage(base64, textOf(fieldAt(body, 'output_format')));
  // Sent without headers, so the API key does not go to whatever host the link names.
  if (url) return downloadImage(await send(url));
  return failure('the image provider returned no image data');
}

function decodeImage(base64: string, format: string): ImageCallResult {
  try {
    // Unlike `Buffer.from`, this throws on invalid input.
    return finishBytes(Uint8Array.fromBase64(base64), format && `image/${format}`);
  } catch {
    return failure('the image provider returned invalid base64 data');
  }
}

async function downloadImage({ ok, status, body, headers }: Response): Promise<ImageCallResult> {
  if (!ok) {
    // The unread body is cancelled to free its connection.
    await body?.cancel();
    return failure(`fetching the generated image failed (HTTP ${status})`, status);
  }
  const { bytes, truncated } = await readLimitedBytes(body, MAX_IMAGE_BYTES);
  return truncated ? TOO_LARGE : finishBytes(bytes, headers.get('content-type') ?? '');
}

/**
 * Both ways of getting an image end here. The size check is needed for Base64, where so far only
 * the reply was limited: 30 MiB of it can hold about 22.5 MiB.
 */
function finishBytes(bytes: Uint8Array, declaredType: string): ImageCallResult {
  if (bytes.length === 0) return failure('the image provider returned empty image data');
  if (bytes.length > MAX_IMAGE_BYTES) return TOO_LARGE;
  const declared = declaredType.replace(/;.*/s, '').trim().toLowerCase();
  // The content outranks the declaration: a JPEG declared as `png` stays `image/jpeg`. If neither
  // names an image type, PNG is assumed.
  const mimeType = sniffImageMime(bytes) ?? (declared.startsWith('image/') ? declared : 'image/png');
  return { ok: true, bytes, mimeType };
}

/**
 * The longest signature needs 12: `RIFF`, four bytes of any value, then `WEBP`.
 */
const SNIFF_BYTES = 12;
/** Matched against the first bytes, read as Latin-1. */
const MAGIC_NUMBERS = [
  [/^\x89PNG/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^GIF/, 'image/gif'],
] as const;

function sniffImageMime(bytes: Uint8Array): string | undefined {
  if (bytes.length < SNIFF_BYTES) return undefined;
  // One character per byte, so `\xff` in a pattern matches the byte 0xff.
  const head = String.fromCharCode(...bytes.subarray(0, SNIFF_BYTES));
  return MAGIC_NUMBERS.find(([magic]) => magic.test(head))?.[1];
}
