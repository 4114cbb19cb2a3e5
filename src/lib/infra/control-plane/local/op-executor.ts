import type { OpEnvelope } from '#platform/operations/op-exec.ts';

/** What bodies of apps' own operations run in: the runner process, or a context inside this one. */
export interface OpExecutor {
  /** Answers a failed body with its envelope; fails itself only when the body could not be run at all. */
  run(request: OpRunRequest, facade: OpFacade): Promise<OpEnvelope>;
  close?(): void;
}

export interface OpRunRequest {
  readonly opName: string;
  readonly appId: string;
  /** The trimmed source text of the async function. */
  readonly body: string;
  /** SHA-256 of the body, 64 lower-case hexadecimal digits. */
  readonly codeHash: string;
  readonly params: unknown;
  readonly scope: DisplayScope;
  /** Its reason, an error or a text, says why the run ends early. */
  readonly signal?: AbortSignal | undefined;
}

/** The host's side of a body's calls. Never throws: failures are answers. */
export interface OpFacade {
  dispatch(method: string, params: unknown): Promise<OpEnvelope>;
}

/** What a body sees of the run it belongs to. Its authority stays in the host. */
export interface DisplayScope {
  readonly tenantId: string;
  readonly appId: string;
  readonly sessionId?: string | undefined;
  readonly userId?: string | undefined;
  readonly viewer: {
    readonly kind: 'user' | 'guest';
    /** Null for a guest. */
    readonly id: string | null;
    readonly isOwner: boolean;
    readonly roles: readonly string[];
  } | null;
}
