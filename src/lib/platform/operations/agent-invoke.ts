import type { MeterContext } from '#infra/llm-proxy/tokens/tokens.ts';

/** The parameters that start one turn of an app's agent. */
export interface AgentInvokeParams {
  readonly ctx: { readonly tenantId: string; readonly appId: string; readonly sessionId: string };
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly allowedOperations: readonly string[];
  /** Descriptions of the allowed operations that have one. */
  readonly operationDocs?: Readonly<Record<string, string>>;
  readonly outputSchema?: Readonly<Record<string, unknown>>;
  readonly binding?: unknown;
  readonly maxTurns: number;
  readonly model: string;
  readonly mode: 'main' | 'sub';
  readonly isFirstTurn: boolean;
  readonly agentName: string;
  readonly skills: readonly AgentSkill[];
  readonly providerId: string;
  readonly effort?: 'low';
  readonly allowWeb?: true;
  readonly nativeWebSearch: boolean;
  /** The usage context, when someone other than the caller pays. */
  readonly meter?: MeterContext;
}

export interface AgentSkill {
  readonly name: string;
  readonly files: readonly { readonly path: string; readonly content: string; readonly isBinary: boolean }[];
}
