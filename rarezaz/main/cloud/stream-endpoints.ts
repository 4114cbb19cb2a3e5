// The service's streaming endpoints, one table row each.
import { isPlainRecord } from '#base/records.ts';
import { refusedTurn } from '#platform/runtime/transport/service-refusal.ts';
import { sseEvents, sseSeq } from '#platform/runtime/transport/sse.ts';
import { readAgentEvents, toAiFrame } from '#platform/runtime/transport/text-stream.ts';
import type {
  AgentInvokeRequest,
  AgentReattachRequest,
  AgentStreamItem,
  AiStreamFrame,
  AiStreamRequest,
} from '#platform/runtime/transport/transport.ts';
import type {
  BuilderEvent,
  BuilderInvokeRequest,
  BuilderStreamItem,
  BuilderSubscribeRequest,
} from '#rarezaz/shared/stream-relay.ts';
import { type CloudConnection, ensureOk } from './connection.ts';
import { watchConnection } from './connection-watch.ts';
import { type CloudRequest, get, post } from './request-builders.ts';

/** A stream runs until the service ends it, the connection drops or the signal aborts. */
export interface CloudStreams {
  streamAi(request: AiStreamRequest, signal?: AbortSignal): AsyncGenerator<AiStreamFrame>;
  /** A rejected request yields one "error" item. */
  invokeAgent(request: DeviceAgentInvoke, signal?: AbortSignal): AsyncGenerator<AgentStreamItem>;
  reattachAgent(request: AgentReattachRequest, signal?: AbortSignal): AsyncGenerator<AgentStreamItem>;
  builderInvoke(request: BuilderInvokeRequest, signal?: AbortSignal): AsyncGenerator<BuilderStreamItem>;
  builderSubscribe(request: BuilderSubscribeRequest, signal?: AbortSignal): AsyncGenerator<BuilderStreamItem>;
}

/** An agent's turn that may call operations on this device. */
export type DeviceAgentInvoke = AgentInvokeRequest & {
  readonly device: {
    readonly toolRelay: true;
    /** The version of the app that this device runs, "draft" for the owner's own; absent when unknown. */
    readonly specRef?: string | undefined;
  };
};

interface StreamEndpoint<Request, Item> {
  readonly request: (request: Request) => CloudRequest;
  readonly signedOut?: 'refuse';
  /** The caller can follow the same turn again after a lost connection. */
  readonly canResume?: true;
  readonly items: (response: Response) => AsyncGenerator<Item>;
}

type StreamEndpoints = {
  readonly [Name in keyof CloudStreams]: CloudStreams[Name] extends (
    request: infer Request,
    signal?: AbortSignal,
  ) => AsyncGenerator<infer Item>
    ? StreamEndpoint<Request, Item>
    : never;
};

const ENDPOINTS: StreamEndpoints = {
  streamAi: { request: request => post('/api/run/ai/stream', request), items: aiFrames },
  invokeAgent: { request: request => post('/api/agent/invoke', request), canResume: true, items: newTurnItems },
  reattachAgent: {
    request: ({ appId, sessionId, agentName, fromSeq = -1 }) =>
      get('/api/agent/subscribe', { appId, sessionId, agentName, fromSeq: `${fromSeq}` }),
    canResume: true,
    items: async function* (response) {
      yield* readAgentEvents((await ensureOk(response)).body);
    },
  },
  builderInvoke: {
    request: request => post('/api/build/invoke', request),
    signedOut: 'refuse',
    canResume: true,
    items: builderItems,
  },
  builderSubscribe: {
    request: ({ appId, sessionId, fromSeq = -1 }) =>
      get('/api/build/subscribe', { appId, sessionId, fromSeq: `${fromSeq}` }),
    signedOut: 'refuse',
    canResume: true,
    items: builderItems,
  },
};

async function* aiFrames(response: Response): AsyncGenerator<AiStreamFrame> {
  for await (const { data } of sseEvents((await ensureOk(response)).body)) {
    const frame = toAiFrame(data);
    if (frame) yield frame;
  }
}

async function* newTurnItems(response: Response): AsyncGenerator<AgentStreamItem> {
  if (response.ok) yield* readAgentEvents(response.body);
  else yield { ev: await refusedTurn(response), seq: null };
}

async function* builderItems(response: Response): AsyncGenerator<BuilderStreamItem> {
  const { body } = await ensureOk(response);
  try {
    for await (const { id, data } of sseEvents(body)) {
      if (isPlainRecord(data)) yield { ev: data as unknown as BuilderEvent, seq: sseSeq(id) };
    }
  } catch {
    // The turn keeps running without its stream. The page notices the missing final event and resubscribes.
  }
}

export function cloudStreams(connection: CloudConnection): CloudStreams {
  const streams = Object.entries(ENDPOINTS).map(([name, endpoint]) => [
    name,
    (request: unknown, signal?: AbortSignal) =>
      stream(connection, endpoint as StreamEndpoint<unknown, unknown>, request, signal),
  ]);
  return Object.fromEntries(streams) as CloudStreams;
}

async function* stream(
  connection: CloudConnection,
  { request, signedOut, canResume, items }: StreamEndpoint<unknown, unknown>,
  input: unknown,
  signal?: AbortSignal,
): AsyncGenerator<unknown> {
  if (signedOut) await connection.requireSignIn();
  const { path, ...init } = request(input);
  const headers = { 'Content-Type': 'application/json' };
  // The length of each event is limited, not that of the whole stream.
  const watch = canResume && watchConnection();
  const signals = [signal, watch?.lost].filter(each => each !== undefined);
  try {
    yield* items(
      await connection.fetch(path, { ...init, headers, signal: AbortSignal.any(signals) }, Number.POSITIVE_INFINITY),
    );
  } finally {
    watch?.stop();
  }
}
