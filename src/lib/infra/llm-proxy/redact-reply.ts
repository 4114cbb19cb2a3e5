// Some providers echo a rejected key. Only errors are searched for it: model output must be neither delayed nor changed,
// and a placeholder key such as "none" would match ordinary text.
import { MAX_ESCAPE_LENGTH, withoutSecret } from '../debug.ts';

/**
 * The start of an error in a 2xx reply: an `error` event, or a JSON object that opens as an error does. Model output
 * can't match, because its line breaks are escaped. Clients stop reading at an error, so no output follows it.
 */
const ERROR_START = /\n(?:event: ?error|(?:data: ?)?\{\s*"(?:type":\s*")?error")/;
const ERROR_START_LOOKBACK = 32;

/** Returns the reply without the key, in its headers and in the error that its streamed body is or ends with. */
export function redactReply({ ok, status, statusText, headers, body }: Response, secret: string): Response {
  // The content type decides how usage is read, so a placeholder key must not garble it.
  const clean = (name: string, value: string) => (name === 'content-type' ? value : withoutSecret(value, secret));
  return new Response(body?.pipeThrough(redactStream(secret, !ok)), {
    status,
    statusText: withoutSecret(statusText, secret),
    headers: [...headers].map(([name, value]): [string, string] => [name, clean(name, value)]),
  });
}

/** Reads the bytes as Latin-1, which keeps all the others as they are, whatever their encoding. */
function redactStream(secret: string, isError: boolean): TransformStream<Uint8Array, Uint8Array> {
  let inError = isError;
  let passed = '\n';
  let held = '';

  function redact(text: string): Uint8Array {
    const clean = withoutSecret(held + text, secret);
    // The end of an unfinished line is held back, because the key may continue in the next chunk.
    const safeLength = Math.max(clean.lastIndexOf('\n') + 1, clean.length - secret.length * MAX_ESCAPE_LENGTH);
    held = clean.slice(safeLength);
    return Buffer.from(clean.slice(0, safeLength), 'latin1');
  }

  return new TransformStream({
    transform(chunk, controller) {
      const text = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length).toString('latin1');
      if (inError) return controller.enqueue(redact(text));
      const searched = passed + text;
      // `includes` rules out most chunks, far faster than the pattern can.
      const start = searched.includes('error') ? searched.search(ERROR_START) : -1;
      inError = start >= 0;
      const outputLength = inError ? Math.max(0, start + 1 - passed.length) : text.length;
      passed = searched.slice(-ERROR_START_LOOKBACK);
      controller.enqueue(chunk.subarray(0, outputLength));
      if (inError) controller.enqueue(redact(text.slice(outputLength)));
    },
    flush(controller) {
      if (held) controller.enqueue(Buffer.from(held, 'latin1'));
    },
  });
}
