// Typed IPC helpers for pages.
import { fieldAt } from '#base/records.ts';
import { TransportError } from '#platform/runtime/transport/transport.ts';
import type { HostChannel, HostEvent, HostEvents, HostReply, HostRequest } from './api.ts';
import type { IpcErrorEnvelope } from './ipc-error.ts';
import type { PageBridge } from './page-bridge.ts';

type Request<Channel extends HostChannel> =
  undefined extends HostRequest<Channel> ? [request?: HostRequest<Channel>] : [request: HostRequest<Channel>];

/** Throws a `TransportError` if the page runs outside a host window. */
export function getRarezazBridge(): PageBridge {
  const bridge = globalThis.window?.kivoRarezaz;
  if (!bridge) throw new TransportError('rarezaz bridge unavailable');
  return bridge;
}

/** Always rejects with a `TransportError`. */
export async function invokeHost<Channel extends HostChannel>(
  channel: Channel,
  ...[request]: Request<Channel>
): Promise<HostReply<Channel>> {
  try {
    return (await getRarezazBridge().invoke(channel, request)) as HostReply<Channel>;
  } catch (error) {
    throw toTransportError(error);
  }
}

/** Fire-and-forget call. A failure is only logged. */
export function tellHost<Channel extends HostChannel>(channel: Channel, ...request: Request<Channel>): void {
  invokeHost(channel, ...request).catch(logFailure(channel));
}

/** A rejection handler for calls whose failure the user needn't see. */
export const logFailure = (label: string) => (error: unknown) => console.warn(`[kivo] ${label} failed:`, error);

/** Returns the unsubscribe function. */
export function onHostEvent<Event extends HostEvent>(
  event: Event,
  callback: (payload: HostEvents[Event]) => void,
): () => void {
  return getRarezazBridge().on(event, payload => callback(payload as HostEvents[Event]));
}

/** The prefix that a shell may add to an error message when it can't pass the envelope. */
const SHELL_PREFIX = /^Error invoking remote method '[^']+': (Error: )?/;

export function toTransportError(failure: unknown): TransportError {
  if (failure instanceof TransportError) return failure;
  if (!(failure instanceof Error)) return new TransportError(String(failure));
  const { ipc } = failure as { ipc?: unknown };
  if (fieldAt(ipc, '__kivoIpcError') !== true) return new TransportError(failure.message.replace(SHELL_PREFIX, ''));
  const { message, status, code } = ipc as IpcErrorEnvelope;
  return new TransportError(message, { status, code });
}
