import type { AccessContext } from '#platform/dsl/access.ts';
import type { MeterIdentity, OperationViewer } from './operation.ts';

/** On whose behalf an app's own operation runs. */
export interface OpExecContext {
  readonly sessionId?: string | undefined;
  /** Carried along, never trusted: the run's user is taken from `viewer`. */
  readonly userId?: string | undefined;
  readonly viewer?: OperationViewer | undefined;
  readonly meter?: MeterIdentity | undefined;
  readonly scheduled?: boolean | undefined;
  /** Present when an AI agent started the chain of calls. */
  readonly agentCall?: true;
  /** Its `elevated` is never taken over: each operation earns its own. */
  readonly access?: Omit<AccessContext, 'elevated'>;
}

/** A request to run one of an app's own operations. */
export interface OpExecRequest {
  readonly tenantId: string;
  readonly appId: string;
  readonly operationName: string;
  readonly params: unknown;
  /** The run may only read, as may all that it calls. */
  readonly readOnly?: boolean;
  readonly ctx: OpExecContext;
}

/** What the operation layer needs of the control plane, which stands above it and runs the apps' own code. */
export interface OpExecPort {
  execOp(request: OpExecRequest): Promise<unknown>;
}
