import { invokeHost, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';
import type { StreamFrame, StreamRequest } from '#rarezaz/shared/stream-relay.ts';

export interface HostStreamOptions {
  /** Cancels the stream. The host then ends it, and the reader sees that end. */
  readonly signal?: AbortSignal | undefined;
  /** Fails with an "AbortError" instead of waiting for the end of a cancelled stream. */
  readonly failsOnAbort?: boolean;
}

/**
 * The frames of one relayed stream, "end" included. A stream that failed on its way ends with a frame that says so;
 * only one that could not be started fails here. Whoever stops reading early cancels the stream.
 */
export async function* openHostStream(
  request: StreamRequest,
  { signal, failsOnAbort = false }: HostStreamOptions = {},
): AsyncGenerator<StreamFrame> {
  let queue: StreamFrame[] = [];
  let id: string | undefined;
  let wake = () => {};
  // Before the start: a host that refuses at once sends the end before the page has learnt the stream's id.
  const unsubscribe = onHostEvent('stream:frame', frame => {
    if (id !== undefined && frame.id !== id) return;
    queue.push(frame);
    wake();
  });
  const cancel = () => id !== undefined && tellHost('stream.cancel', { id });
  let hasEnded = false;
  try {
    ({ id } = await invokeHost('stream.start', request));
    queue = queue.filter(frame => frame.id === id);
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel, { once: true });
    while (!hasEnded) {
      const frame = queue.shift();
      if (frame) {
        hasEnded = frame.kind === 'end';
        yield frame;
      } else if (failsOnAbort && signal?.aborted) {
        throw new DOMException('aborted', 'AbortError');
      } else {
        await new Promise<void>(resolve => {
          wake = resolve;
        });
      }
    }
  } finally {
    unsubscribe();
    signal?.removeEventListener('abort', cancel);
    if (!hasEnded && !queue.some(({ kind }) => kind === 'end')) cancel();
  }
}
