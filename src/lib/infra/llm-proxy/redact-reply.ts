import { withoutSecret } from '../debug.ts';

/** Some providers echo a rejected key. Returns the reply without it, in its headers and in its streamed body. */
export function redactReply({ status, statusText, headers, body }: Response, secret: string): Response {
  return new Response(body?.pipeThrough(redactStream(secret)), {
    status,
    statusText: withoutSecret(statusText, secret),
    headers: [...headers].map(([name, value]): [string, string] => [name, withoutSecret(value, secret)]),
  });
}

/** Reads the bytes as Latin-1, which keeps all the others as they are, whatever their encoding. */
function redactStream(secret: string): TransformStream<Uint8Array, Uint8Array> {
  let buffered = '';
  return new TransformStream({
    transform(chunk, controller) {
      const text = withoutSecret(buffered + Buffer.from(chunk).toString('latin1'), secret);
      // The tail is buffered, because the key may continue in the next chunk.
      const safeLength = Math.max(0, text.length - (secret.length - 1));
      buffered = text.slice(safeLength);
      controller.enqueue(Buffer.from(text.slice(0, safeLength), 'latin1'));
    },
    flush: controller => controller.enqueue(Buffer.from(buffered, 'latin1')),
  });
}
