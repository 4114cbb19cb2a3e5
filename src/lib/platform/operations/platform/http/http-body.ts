export interface LimitedText {
  readonly text: string;
  readonly truncated: boolean;
}

/** Reads up to `maxBytes` of a body as text and cancels the rest. */
export async function readLimitedText(body: ReadableStream<Uint8Array> | null, maxBytes: number): Promise<LimitedText> {
  if (!body) return { text: '', truncated: false };
  const chunks: Uint8Array[] = [];
  let room = maxBytes;
  let truncated = false;
  for await (const chunk of body.values({ preventCancel: true })) {
    chunks.push(chunk.subarray(0, room));
    truncated = chunk.length > room;
    if (truncated) break;
    room -= chunk.length;
  }
  // Cancelling only rejects if the stream has already failed, and we have all that we need.
  if (truncated) body.cancel().catch(() => undefined);
  return { text: new TextDecoder().decode(Buffer.concat(chunks)), truncated };
}

export type ResponseType = 'auto' | 'json' | 'text';

export interface ParsedBody {
  readonly body: unknown;
  readonly bodyType: 'json' | 'text' | 'empty';
  readonly parseError: string | null;
}

export const EMPTY_BODY: ParsedBody = { body: null, bodyType: 'empty', parseError: null };

export function parseResponseBody(text: string, contentType: string | null, responseType: ResponseType): ParsedBody {
  const isJson = responseType === 'json' || (responseType === 'auto' && /\bjson\b/i.test(contentType ?? ''));
  if (!isJson) return { body: text, bodyType: text === '' ? 'empty' : 'text', parseError: null };
  if (text.trim() === '') return EMPTY_BODY;
  try {
    return { body: JSON.parse(text), bodyType: 'json', parseError: null };
  } catch (error) {
    const parseError = `response body is not valid JSON: ${(error as Error).message}`;
    return { body: text, bodyType: 'text', parseError };
  }
}
