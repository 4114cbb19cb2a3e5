/*
 * Lets the platform's Builder UI reach the service through the host. Single requests are host
 * calls with one reply, while turns arrive as a stream of frames, from which `openBuilderStream`
 * yields the Builder's items.
 */
import type { BuilderTransport } from '#platform/builder-ui/builder-transport.ts';
import { TransportError } from '#platform/runtime/transport/transport.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import type { BuilderStreamItem, StreamRequest } from '#rarezaz/shared/stream-relay.ts';
import { openHostStream } from './stream.ts';

export const builderTransport: BuilderTransport = {
  invoke: (req, options) => openBuilderStream({ kind: 'builder-invoke', req }, options?.signal),
  subscribe: (req, options) => openBuilderStream({ kind: 'builder-subscribe', req }, options?.signal),
  // Drops the reply, but a rejection still reaches the caller.
  answerQuestion: async request => void (await invokeHost('builder.answer', request)),
  turnState: request => invokeHost('builder.turnState', request),
  tokenUsage: request => invokeHost('builder.tokenUsage', request),
  listSessions: appId => invokeHost('builder.sessions.list', { appId }),
  createSession: appId => invokeHost('builder.sessions.create', { appId }),
};

export async function* openBuilderStream(
  request: StreamRequest,
  signal?: AbortSignal,
): AsyncGenerator<BuilderStreamItem> {
  // An error at the end throws only if no item came before it. After an item, the stream just
  // ends, so a normal end doesn't prove that the turn is complete.
  let hasItems = false;
  for await (const frame of openHostStream(request, { signal, failsOnAbort: true })) {
    if (frame.kind === 'builder') {
      hasItems = true;
      yield frame.item;
    } else if (frame.kind === 'end' && frame.error && !hasItems) {
      throw new TransportError(frame.error.message, frame.error);
    }
  }
}
