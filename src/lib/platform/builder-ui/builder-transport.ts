import type { BuilderAnswer } from '#rarezaz/shared/api.ts';
import type { BuilderSession, BuilderTurnState, TokenStats } from '#rarezaz/shared/builder.ts';
import type { BuilderInvokeRequest, BuilderStreamItem, BuilderSubscribeRequest } from '#rarezaz/shared/stream-relay.ts';
import type { StreamOptions } from '../runtime/transport/transport.ts';

/** The Builder chat's connection to the service. Every method rejects with a `TransportError`. */
export interface BuilderTransport {
  /**
   * Throws only before the first item, when the turn is refused. A connection lost later ends the stream without a
   * terminal event; resume it with `subscribe`.
   */
  invoke(request: BuilderInvokeRequest, options?: StreamOptions): AsyncIterable<BuilderStreamItem>;
  subscribe(request: BuilderSubscribeRequest, options?: StreamOptions): AsyncIterable<BuilderStreamItem>;
  answerQuestion(request: BuilderAnswer): Promise<void>;
  turnState(request: BuilderSessionRef): Promise<BuilderTurnState>;
  tokenUsage(request: BuilderSessionRef): Promise<TokenStats>;
  listSessions(appId: string): Promise<readonly BuilderSession[]>;
  createSession(appId: string): Promise<BuilderSession>;
}

export interface BuilderSessionRef {
  readonly appId: string;
  readonly sessionId: string;
}
