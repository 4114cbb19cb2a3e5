import { MAX_ESCAPE_LENGTH, withoutSecret } from '../debug.ts';

/** A shorter key is a placeholder such as "none", which would match ordinary model output. */
const MIN_KEY_LENGTH = 16;

/** Returns the reply without the provider's key, which some providers echo. */
export function redactReply({ ok, status, statusText, headers, body }: Response, secret: string): Response {
  // The content type decides how usage is read, so a placeholder key must not garble it.
  const clean = (name: string, value: string) => (name === 'content-type' ? value : withoutSecret(value, secret));
  const isPlaceholder = secret.trim().length < MIN_KEY_LENGTH;
  return new Response(ok && isPlaceholder ? body : body?.pipeThrough(redactStream(secret)), {
    status,
    statusText: withoutSecret(statusText, secret),
    headers: [...headers].map(([name, value]): [string, string] => [name, clean(name, value)]),
  });
}

/** Reads the bytes as Latin-1, which keeps all the others as they are, whatever their encoding. */
function redactStream(secret: string): TransformStream<Uint8Array, Uint8Array> {
  let held = '';
  return new TransformStream({
    transform(chunk, controller) {
      const text = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length).toString('latin1');
      const clean = withoutSecret(held + text, secret);
      // Only the end of an unfinished line is held back, because the key may continue in the next chunk. So a finished
      // event is never delayed.
      const safeLength = Math.max(clean.lastIndexOf('\n') + 1, clean.length - secret.length * MAX_ESCAPE_LENGTH);
      held = clean.slice(safeLength);
      if (safeLength > 0) controller.enqueue(Buffer.from(clean.slice(0, safeLength), 'latin1'));
    },
    flush(controller) {
      if (held) controller.enqueue(Buffer.from(held, 'latin1'));
    },
  });
}
