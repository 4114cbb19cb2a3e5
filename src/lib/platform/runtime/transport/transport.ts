// The interface between a running app and its host. The runtime and the components use only this, so they don't depend
// on a particular host.

export interface RuntimeTransport {
  /** Rejects with a `TransportError`, or with an error without `status` if there was no response. */
  runOperation(request: RunOperationRequest): Promise<RunOperationReply>;
  /** Tells the app's other windows that an action may have changed its data. */
  announceWrite?(appId: string): void;
  /** Calls the listener when another window announces a write. Returns a function that unsubscribes. */
  onForeignWrite?(appId: string, listener: () => void): () => void;
  /** Ends when the reply is complete. */
  streamAi(request: AiStreamRequest): AsyncIterable<AiStreamFrame>;
  /** An error response yields one "error" item. A broken connection throws; an abort throws or ends the stream. */
  invokeAgent(request: AgentInvokeRequest, options?: StreamOptions): AsyncIterable<AgentStreamItem>;
  /** An error response says nothing about the turn, so it throws or ends the stream, like a broken connection. */
  reattachAgent(request: AgentReattachRequest, options?: StreamOptions): AsyncIterable<AgentStreamItem>;
  fetchInvokeOutcomes(sessionId: string, signal?: AbortSignal): Promise<InvokeOutcome[]>;
  /** Replaces the session's whole state. `keepalive` marks the last save before the page may go. */
  saveSessionState(sessionId: string, state: SessionState, options?: { keepalive?: boolean }): Promise<void>;
  /** Rejects with a `TransportError`; its code is "storage_cap_exceeded" when the owner's storage is full. */
  uploadFile(request: { appId: string; file: File }): Promise<StoredFile>;
  assetUrl(request: AssetUrlRequest): string;
  /** The URL of an uploaded file, on hosts that serve them. */
  fileUrl?(request: { appId: string; fileId: string }): string;
  /** The local path of a file that the user dropped or picked. With an app id, the app may then read that path. */
  pathForFile?(file: File, options?: { appId?: string }): string | null;
}

/** The state of an app session, as expressions read it and as it is saved. */
export type SessionState = Readonly<Record<string, unknown>>;

export interface StreamOptions {
  signal?: AbortSignal | undefined;
}

export class TransportError extends Error {
  override readonly name = 'TransportError';
  /** The HTTP status or the host's equivalent. Undefined if there was no response. */
  readonly status: number | undefined;
  readonly code: string | undefined;

  constructor(message: string, { status, code }: { status?: number | undefined; code?: string | undefined } = {}) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

export interface RunOperationRequest {
  appId: string;
  operation: string;
  params: Record<string, unknown>;
  sessionId?: string | undefined;
  /**
   * "user" for user-triggered calls, "mount" for mount actions and cache fills. Only "user" calls may name a session.
   */
  origin: 'user' | 'mount';
  /** View-as fields of the Builder's preview. */
  previewAs?: 'guest' | { roles: string[] } | undefined;
  previewSelf?: { ownerRoles: string[] | null } | undefined;
}

export interface RunOperationReply {
  result: unknown;
  /** The session's new name, when this call named it. */
  sessionRenamed?: string | null | undefined;
}

export interface AiStreamRequest {
  appId: string;
  sessionId?: string | undefined;
  /** The parameters of "platform.ai.generate". */
  params: Record<string, unknown>;
}

export type AiStreamFrame =
  { t: 'delta'; text: string } | { t: 'error'; error: string; code?: string | undefined } | { t: 'done' };

export interface AgentInvokeRequest {
  appId: string;
  sessionId: string;
  agentName: string;
  prompt: string;
  allowedOperations?: string[] | undefined;
  /** Output field to write target. */
  binding?: Record<string, string> | undefined;
  outputSchema?: Record<string, unknown> | undefined;
  locale?: string | undefined;
  /** The id under which the service stores the turn's outcome. */
  invokeId?: string | undefined;
}

export interface AgentReattachRequest {
  appId: string;
  sessionId: string;
  agentName: string;
  /** As in the turn's `AgentInvokeRequest`. */
  allowedOperations?: string[] | undefined;
  /** The highest sequence number already seen. The default, -1, requests the whole turn. */
  fromSeq?: number | undefined;
}

export interface AgentStreamItem {
  ev: AgentStreamEvent;
  /** The event's sequence number, if the stream has them. */
  seq: number | null;
}

/** An event of an agent's turn. Services may send other types, which readers ignore. */
export type AgentStreamEvent =
  /** The full text so far of the reply's current segment, not a delta. */
  | { type: 'assistant-text'; text: string }
  | { type: 'thinking'; text: string }
  | { type: 'tool-use'; name: string; input?: unknown }
  | { type: 'tool-result'; is_error?: boolean }
  | { type: 'result'; text?: string }
  /** Write target to value. */
  | { type: 'binding'; updates: Record<string, unknown> }
  | { type: 'session-renamed'; name: string }
  | { type: 'progress'; status: string }
  | { type: 'system' }
  /** Ends the turn, like "done". */
  | { type: 'error'; message: string; code?: string | undefined }
  | { type: 'done' };

/** The outcome of an agent's turn, which the service stores after the window has closed. */
export interface InvokeOutcome {
  invokeId?: string | null | undefined;
  agentName?: string | null | undefined;
  status: 'ok' | 'error';
  /** The structured output of a successful turn that gave one. */
  output?: unknown;
  errorCode?: string | undefined;
  /** When the outcome was recorded, in epoch milliseconds. */
  at: number;
}

export interface StoredFile {
  id: string;
  name: string;
  size: number;
  mimeType: string | null;
}

export interface AssetUrlRequest {
  appId: string;
  name: string;
  versionId?: string | undefined;
  /** Direct URLs of that version's assets, by name. */
  cdnAssetUrls?: Readonly<Record<string, string>> | undefined;
}
