// How a running app reaches whatever hosts it. The runtime and the components call only this interface and never learn
// which host they run in.

export interface RuntimeTransport {
  /** Fails with a `TransportError`, or with another error without `status` when no answer came. */
  runOperation(request: RunOperationRequest): Promise<RunOperationReply>;
  /** Ends when the reply is complete. */
  streamAi(request: AiStreamRequest): AsyncIterable<AiStreamFrame>;
  /** A refusal is one "error" item; a broken connection makes the reading fail; an abort makes it fail or end. */
  invokeAgent(request: AgentInvokeRequest, options?: StreamOptions): AsyncIterable<AgentStreamItem>;
  reattachAgent(request: AgentReattachRequest, options?: StreamOptions): AsyncIterable<AgentStreamItem>;
  fetchInvokeOutcomes(sessionId: string, signal?: AbortSignal): Promise<InvokeOutcome[]>;
  /** Replaces the session's whole state. Logs a failure and never passes it on. */
  saveSessionState(sessionId: string, state: SessionState, options?: { keepalive?: boolean }): Promise<void>;
  /** Fails with a `TransportError`, with the code "storage_cap_exceeded" when the owner's files are full. */
  uploadFile(request: { appId: string; file: File }): Promise<StoredFile>;
  assetUrl(request: AssetUrlRequest): string;
  /** Where a page loads an uploaded file from, on hosts that serve uploaded files. */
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
  /** The HTTP status, or the host's own in the same sense. Absent when no answer came. */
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
  /** "user" for what a person did, "mount" for mount actions and cache fills. Only "user" calls may name a session. */
  origin: 'user' | 'mount';
  /** View-as fields of the Builder's preview. */
  previewAs?: 'guest' | { roles: string[] } | undefined;
  previewSelf?: { ownerRoles: string[] } | undefined;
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
  /** The id under which the service keeps the turn's outcome. */
  invokeId?: string | undefined;
}

export interface AgentReattachRequest {
  appId: string;
  sessionId: string;
  agentName: string;
  /** The highest sequence number already seen; -1, also when absent, asks for the whole turn. */
  fromSeq?: number | undefined;
}

export interface AgentStreamItem {
  ev: AgentStreamEvent;
  /** The event's place in its turn, when the stream gave one. */
  seq: number | null;
}

/** An event of an agent's turn. Services may send further types; readers pass over those they don't know. */
export type AgentStreamEvent =
  /** The current stretch of the reply, whole so far. */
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

/** What became of an agent's turn, kept beyond the window that started it. */
export interface InvokeOutcome {
  invokeId?: string | null | undefined;
  agentName?: string | null | undefined;
  status: 'ok' | 'error';
  /** The structured output of a successful turn that gave one. */
  output?: unknown;
  errorCode?: string | undefined;
  /** When the outcome was recorded, in milliseconds since 1970. */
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
  /** Asset name to the direct address of that version's asset. */
  cdnAssetUrls?: Readonly<Record<string, string>> | undefined;
}
