import { invokeHost, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';
import type { StreamFrame, StreamRequest } from '#rarezaz/shared/stream-relay.ts';

export interface HostStreamOptions {
  /** Cancels the stream. The host then sends an "end" frame, which is still yielded. */
  readonly signal?: AbortSignal | undefined;
  /** Throw an `AbortError` instead of waiting for the "end" frame of a cancelled stream. */
  readonly failsOnAbort?: boolean;
}

/**
 * Yields the frames of one relayed stream, including "end". A mid-stream error arrives in the "end" frame; only a
 * failure to start throws. Returning from the iterator early cancels the stream.
 */
export async function* openHostStream(
  request: StreamRequest,
  { signal, failsOnAbort = false }: HostStreamOptions = {},
): AsyncGenerator<StreamFrame> {
  let queue: StreamFrame[] = [];
  let id: string | undefined;
  let wake = () => {};
  // Subscribe first: if the host refuses immediately, "end" arrives before `stream.start` has returned the id.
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
