/** An operation that an agent in the service asks this device to run. */
export interface AgentToolCallRequest {
  readonly appId: string;
  readonly sessionId: string;
  readonly operation: string;
  readonly params?: Record<string, unknown> | undefined;
  /** The operations that the agent's turn may call; absent when this host doesn't know. */
  readonly allowed?: readonly string[] | undefined;
}
