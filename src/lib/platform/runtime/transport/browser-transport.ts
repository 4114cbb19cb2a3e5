/*
 * Turns each runtime request into an HTTP call through the injected `send`, and the reply into
 * values or a stream of events. Failures differ by caller: operation calls, uploads and AI streams
 * throw a TransportError, a refused agent turn becomes one error event, and a refused reattach is
 * an empty stream. The streaming methods are generators, so their requests go out only on the
 * first read.
 */
import { fieldAt, ownField } from '#base/records.ts';
import { encodeUrlText } from '#base/url-text.ts';
import { readRefusal, refusedTurn } from './service-refusal.ts';
import { readAgentEvents, readAiFrames } from './text-stream.ts';
import { type RunOperationReply, type RuntimeTransport, type StoredFile, TransportError } from './transport.ts';

// Browsers reject `keepalive` bodies over 64 KiB. Larger ones go without it, which beats not sending them.
const KEEPALIVE_MAX_BYTES = 60 * 1024;

/** The transport for pages served by the service itself. Calls its routes on the page's own origin. */
export function createBrowserTransport(send: typeof fetch): RuntimeTransport {
  // `init` is spread last, so callers can add a signal or keepalive, but passing headers would
  // replace the JSON content type.
  const postJson = (path: string, body: object, init?: RequestInit) =>
    send(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      ...init,
    });

  return {
    async runOperation({ previewSelf: _, ...request }) {
      const response = await postJson('/api/run/operation', request);
      if (!response.ok) throw await refusal(response, 'unknown');
      const { result, sessionRenamed } = (await response.json()) as RunOperationReply;
      return { result, sessionRenamed };
    },

    async *streamAi(request) {
      const response = await postJson('/api/run/ai/stream', request);
      if (!response.ok) throw await refusal(response, 'unknown');
      if (!response.body) throw new TransportError('empty stream body');
      yield* readAiFrames(response.body);
    },

    async *invokeAgent(request, { signal } = {}) {
      const response = await postJson('/api/agent/invoke', request, { signal: signal ?? null });
      // An error event is terminal for streamWithReconnect, which then neither throws nor
      // reattaches.
      if (!response.ok) yield { ev: await refusedTurn(response), seq: null };
      else if (!response.body) yield { ev: { type: 'error', message: 'No response body' }, seq: null };
      else yield* readAgentEvents(response.body);
    },

    async *reattachAgent({ appId, sessionId, agentName, fromSeq = -1 }, { signal } = {}) {
      const query = new URLSearchParams({ appId, sessionId, agentName, fromSeq: `${fromSeq}` });
      const response = await send(`/api/agent/subscribe?${query}`, { signal: signal ?? null });
      // An empty stream lets streamWithReconnect, which has seen no terminal event, try again
      // until its attempts run out.
      if (response.ok) yield* readAgentEvents(response.body);
    },

    async fetchInvokeOutcomes(sessionId, signal) {
      const path = `/api/agent/outcome?sessionId=${encodeURIComponent(sessionId)}`;
      const response = await send(path, { signal: signal ?? null });
      if (!response.ok) throw new Error(`outcome fetch failed: HTTP ${response.status}`);
      const outcomes = fieldAt(await response.json(), 'outcomes');
      return Array.isArray(outcomes) ? outcomes : [];
    },

    async saveSessionState(sessionId, state, { keepalive = false } = {}) {
      // Blob measures UTF-8 bytes, where a string's length would undercount. Only the state is
      // measured, and the 4 KiB kept free below 64 KiB leave room for its wrapper.
      const useKeepalive = keepalive && new Blob([JSON.stringify(state)]).size < KEEPALIVE_MAX_BYTES;
      await postJson(`/api/sessions/${encodeURIComponent(sessionId)}/state`, { state }, { keepalive: useKeepalive });
    },

    async uploadFile({ appId, file }) {
      const form = new FormData();
      form.append('appId', appId);
      form.append('file', file);
      // No Content-Type is set here, because fetch derives it from the form together with the
      // boundary that separates the parts.
      const response = await send('/api/run/upload', { method: 'POST', body: form });
      if (!response.ok) throw await refusal(response, `HTTP ${response.status}`);
      return ((await response.json()) as { file: StoredFile }).file;
    },

    assetUrl({ appId, name, versionId, cdnAssetUrls }) {
      // Without a versionId the direct URL is skipped even if the name is listed.
      const direct = versionId ? ownField(cdnAssetUrls, name) : undefined;
      if (direct) return direct;
      const path = `/api/apps/${encodeUrlText(appId)}/asset/${encodeUrlText(name)}`;
      return versionId ? `${path}?v=${encodeUrlText(versionId)}` : path;
    },
  };
}

/** The default transport. */
export const browserRuntimeTransport = createBrowserTransport((...request) => fetch(...request));

async function refusal(response: Response, fallback: string): Promise<TransportError> {
  // `fallback` replaces only a missing error, so an empty message from the service stays empty.
  const { error = fallback, code } = await readRefusal(response);
  return new TransportError(error, { status: response.status, code });
}
