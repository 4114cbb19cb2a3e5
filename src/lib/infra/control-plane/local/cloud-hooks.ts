import type { OpEnvelope } from '#platform/operations/op-exec.ts';

/** The calls into the service that the local control plane is given. Either may be missing. */
export interface LocalCloudHooks {
  /** Runs a built-in operation in the service. Failures, an offline service included, are answers. */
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
