import type { OpEnvelope } from '#platform/operations/op-exec.ts';

/** Executes operation bodies, either in the runner process or in a `vm` context of this one. */
export interface OpExecutor {
  /** A failing body resolves with a failure envelope. Rejects only if the body could not be started. */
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
  /** Aborts the run. The reason (an Error or a string) is reported to the caller. */
  readonly signal?: AbortSignal | undefined;
  /** Called if the body goes on after its answer with calls that it didn't await. Resolves when none is left. */
  readonly onLateCalls?: ((ended: Promise<void>) => void) | undefined;
}

/** Handles a body's calls in the host. Never throws: errors are returned as envelopes. */
export interface OpFacade {
  dispatch(method: string, params: unknown): Promise<OpEnvelope>;
}

/** What a body can see of its run. Informational only: authorization uses the host's copy. */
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
