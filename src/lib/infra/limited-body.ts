// Reads response bodies from outside services without buffering more than a limit.

type Body = ReadableStream<Uint8Array> | null;

const MAX_ERROR_BYTES = 64 * 1024;

/** Reads up to `maxBytes` of a body and cancels the rest. */
export async function readLimitedBytes(body: Body, maxBytes: number): Promise<{ bytes: Buffer; truncated: boolean }> {
  const chunks: Uint8Array[] = [];
  let room = maxBytes;
  for await (const chunk of body?.values({ preventCancel: true }) ?? []) {
    chunks.push(chunk.subarray(0, room));
    room -= chunk.length;
    if (room < 0) break;
  }
  const truncated = room < 0;
  // Cancelling only rejects if the stream has already failed, and we have all that we need.
  if (truncated) body?.cancel().catch(() => undefined);
  return { bytes: Buffer.concat(chunks), truncated };
}

export async function readLimitedText(body: Body, maxBytes: number): Promise<{ text: string; truncated: boolean }> {
  const { bytes, truncated } = await readLimitedBytes(body, maxBytes);
  return { text: new TextDecoder().decode(bytes), truncated };
}

/**
 * The same response, whose body fails with `tooLarge()` after more than `maxBytes`. Counts what a reader gets, so a
 * compressed body that unpacks to gigabytes is cut off while it is inflated.
 */
export function limitResponse(response: Response, maxBytes: number, tooLarge: () => Error): Response {
  let room = maxBytes;
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, body) {
      room -= chunk.byteLength;
      if (room < 0) throw tooLarge();
      body.enqueue(chunk);
    },
  });
  return response.body ? new Response(response.body.pipeThrough(limit), response) : response;
}

/**
 * The start of an error response's body. An unreadable one counts as empty: the status already tells of the failure.
 */
export const readErrorText = (response: Response): Promise<string> =>
  readLimitedText(response.body, MAX_ERROR_BYTES).then(
    ({ text }) => text,
    () => '',
  );
