import type { OpEnvelope } from '#platform/operations/op-exec.ts';

/** The local control plane's calls to the service. Both are optional. */
export interface LocalCloudHooks {
  /** Runs a built-in operation in the service. Errors, including being offline, are returned as failure envelopes. */
  dispatchPlatformOp?(method: string, params: unknown, scope: CloudOpScope): Promise<OpEnvelope>;
  nameSessionText?(args: SessionTextToName): Promise<SessionTextName>;
}

export interface CloudOpScope {
  readonly appId: string;
  readonly sessionId?: string | undefined;
}

export interface SessionTextToName {
  readonly appId: string;
  readonly contextText: string;
  readonly locale: string | null;
}

export type SessionTextName =
  { readonly outcome: 'named'; readonly name: string } | { readonly outcome: 'skip' | 'error' };
