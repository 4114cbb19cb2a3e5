import { encodeUrlText } from '#base/url-text.ts';
import { notifyLateWrite } from '#platform/runtime/transport/late-write.ts';
import {
  type AgentStreamItem,
  type AiStreamFrame,
  type AiStreamRequest,
  type RunOperationRequest,
  type RuntimeTransport,
  TransportError,
} from '#platform/runtime/transport/transport.ts';
import type { RunOperationCall } from '#rarezaz/shared/api.ts';
import { getRarezazBridge, invokeHost, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';
import { ASSET_PROTOCOL } from '#rarezaz/shared/product.ts';
import type { StreamRequest } from '#rarezaz/shared/stream-relay.ts';
import { openHostStream } from './stream.ts';

/** Tells all windows whose data has changed, by the app's id. */
const writes = new BroadcastChannel('writes');

/** Whether this window has run an action since it last heard that no operation goes on. */
let hasActed = false;

/** In characters of JSON. Parsing more would block the host's thread, and with it the other apps. */
const MAX_PARSED_LENGTH = 1_000_000;

const toBytes = (json: string) => new TextEncoder().encode(json);

function withLongParams(request: RunOperationRequest): RunOperationCall {
  const isLong = (value: unknown) => (JSON.stringify(value) ?? '').length > MAX_PARSED_LENGTH;
  const { long, short } = Object.groupBy(Object.entries(request.params), ([, value]) =>
    isLong(value) ? 'long' : 'short',
  );
  if (!long) return request;
  const longParams = toBytes(JSON.stringify(Object.fromEntries(long)));
  return { ...request, params: Object.fromEntries(short ?? []), longParams };
}

/** The runtime transport of apps in host windows: every call goes over IPC. */
export const rarezazRuntimeTransport: RuntimeTransport = {
  async runOperation(request) {
    const { resultJson, ...reply } = await invokeHost('runtime.runOperation', withLongParams(request));
    return resultJson ? { ...reply, result: JSON.parse(new TextDecoder().decode(resultJson)) } : reply;
  },
  announceWrite(appId) {
    hasActed = true;
    writes.postMessage(appId);
  },
  onForeignWrite(appId, listener) {
    const onMessage = ({ data }: MessageEvent) => data === appId && listener();
    writes.addEventListener('message', onMessage);
    const unsubscribe = onHostEvent('operations:ended', ended => {
      if (ended.appId !== appId) return;
      // A query may leave calls open, too. If that refetched all queries, it would run again and again.
      if (!hasActed) return listener();
      hasActed = false;
      notifyLateWrite(appId);
    });
    return () => {
      writes.removeEventListener('message', onMessage);
      unsubscribe();
    };
  },
  streamAi: streamAiFrames,
  invokeAgent: (req, options) => streamAgentItems({ kind: 'agent-invoke', req }, options?.signal),
  reattachAgent: (req, options) => streamAgentItems({ kind: 'agent-reattach', req }, options?.signal),
  fetchInvokeOutcomes: async sessionId => [...(await invokeHost('runtime.fetchInvokeOutcomes', { sessionId }))],

  async saveSessionState(sessionId, state, { keepalive: isLast = false } = {}) {
    const json = JSON.stringify(state);
    const saved = json.length > MAX_PARSED_LENGTH ? toBytes(json) : state;
    await invokeHost('runtime.saveSessionState', { sessionId, state: saved, isLast });
  },

  uploadFile: async ({ appId, file }) =>
    invokeHost('runtime.uploadFile', {
      appId,
      name: file.name,
      mimeType: file.type || null,
      bytes: new Uint8Array(await file.arrayBuffer()),
    }),

  assetUrl: ({ appId, name, versionId }) => getRarezazBridge().assetUrl(appId, name, versionId),
  fileUrl: ({ appId, fileId }) => `${ASSET_PROTOCOL}://file/${encodeUrlText(appId)}/${encodeUrlText(fileId)}`,

  pathForFile(file, { appId } = {}) {
    const path = getRarezazBridge().pathForFile(file);
    if (path && appId) tellHost('rarezaz.grantPaths', { appId, paths: [path] });
    return path || null;
  },
};

/** Sent with each operation call of the Builder's preview: the simulated viewer, or the author's own roles. */
export type PreviewFields = Pick<RunOperationRequest, 'previewAs' | 'previewSelf'>;

export const createPreviewRuntimeTransport = ({ previewAs, previewSelf }: PreviewFields): RuntimeTransport => ({
  ...rarezazRuntimeTransport,
  runOperation: request =>
    rarezazRuntimeTransport.runOperation({
      ...request,
      ...(previewAs && { previewAs }),
      ...(previewSelf && { previewSelf }),
    }),
});

async function* streamAiFrames(req: AiStreamRequest): AsyncGenerator<AiStreamFrame> {
  for await (const frame of openHostStream({ kind: 'ai', req })) {
    if (frame.kind === 'ai') yield frame.frame;
    else if (frame.kind === 'end' && frame.error) throw new TransportError(frame.error.message, frame.error);
  }
}

/**
 * A turn that could not be started is yielded as an `error` event, so the consumer has one error path. Any other failure
 * only ends the stream: the turn goes on in the service, and the consumer re-attaches.
 */
async function* streamAgentItems(request: StreamRequest, signal?: AbortSignal): AsyncGenerator<AgentStreamItem> {
  for await (const frame of openHostStream(request, { signal })) {
    if (frame.kind === 'agent') {
      yield frame.item;
    } else if (frame.kind === 'end' && frame.error && request.kind === 'agent-invoke') {
      const { message, code, status } = frame.error;
      const hasStarted = status === undefined && code !== 'offline';
      if (!hasStarted) yield { ev: { type: 'error', message, code }, seq: null };
    }
  }
}
