import type {
  AgentInvokeRequest,
  AgentReattachRequest,
  AgentStreamItem,
  AiStreamFrame,
  AiStreamRequest,
} from '#platform/runtime/transport/transport.ts';

import type { ModelTier } from './cloud.ts';
import type { IpcErrorEnvelope } from './ipc-error.ts';

/** A service stream that the host relays to the requesting window. */
export type StreamRequest =
  | { readonly kind: 'ai'; readonly req: AiStreamRequest }
  | { readonly kind: 'agent-invoke'; readonly req: AgentInvokeRequest }
  | { readonly kind: 'agent-reattach'; readonly req: AgentReattachRequest }
  | { readonly kind: 'builder-invoke'; readonly req: BuilderInvokeRequest }
  | { readonly kind: 'builder-subscribe'; readonly req: BuilderSubscribeRequest };

export interface BuilderInvokeRequest {
  readonly appId: string;
  readonly sessionId: string;
  readonly prompt: string;
  readonly modelTier: ModelTier;
  readonly hotAttachments?: readonly unknown[] | undefined;
}

export interface BuilderSubscribeRequest {
  readonly appId: string;
  readonly sessionId: string;
  /** The highest sequence number already received; -1 (the default) replays the whole turn. */
  readonly fromSeq?: number | undefined;
}

/** An event of a Builder's turn, as the service sends it. */
export interface BuilderEvent {
  readonly type: string;
  readonly [field: string]: unknown;
}

export interface BuilderStreamItem {
  readonly ev: BuilderEvent;
  /** The event's sequence number within its turn, if the stream gave one. */
  readonly seq: number | null;
}

/** One frame of the stream with this id. */
export type StreamFrame = { readonly id: string } & (
  | { readonly kind: 'ai'; readonly frame: AiStreamFrame }
  | { readonly kind: 'agent'; readonly item: AgentStreamItem }
  | { readonly kind: 'builder'; readonly item: BuilderStreamItem }
  /** The final frame. Has no error if the stream completed or was cancelled. */
  | { readonly kind: 'end'; readonly error?: IpcErrorEnvelope | undefined }
);
