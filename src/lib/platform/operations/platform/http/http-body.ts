import { errorMessage } from '#base/error-message.ts';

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
    // Only if needed, because parsing with a callback is ten times as slow.
    const body = JSON.parse(text, LONG_INTEGER.test(text) ? keepInteger : undefined);
    return { body, bodyType: 'json', parseError: null };
  } catch (error) {
    const parseError = `response body is not valid JSON: ${errorMessage(error)}`;
    return { body: text, bodyType: 'text', parseError };
  }
}

const LONG_INTEGER = /(?<![\d.])\d{16}/;

/** Many services use 64-bit ids. A number would round them, so such an integer becomes a string with the same digits. */
function keepInteger(_key: string, value: unknown, { source = '' }: { source?: string }): unknown {
  const isRounded = typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source);
  return isRounded ? source : value;
}
