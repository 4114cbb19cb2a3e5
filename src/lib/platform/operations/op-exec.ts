import type { AccessContext } from '#platform/dsl/access.ts';
import type { CallerIdentity, MeterIdentity } from './caller.ts';

/** A call of one of an app's own operations. */
export interface OpExecRequest {
  /** The app's owner. */
  readonly tenantId: string;
  readonly appId: string;
  /** Key of the operation in the document's `operations`. */
  readonly operationName: string;
  readonly params: unknown;
  /** The run may only read, and so may every operation it calls: set for calls on behalf of an agent. */
  readonly readOnly?: boolean | undefined;
  readonly ctx: OpExecContext;
}

export interface OpExecContext {
  readonly sessionId?: string | undefined;
  /** Carried along but never trusted: a run's user is its viewer. */
  readonly userId?: string | undefined;
  readonly viewer?: CallerIdentity | undefined;
  readonly meter?: MeterIdentity | undefined;
  readonly scheduled?: boolean | undefined;
  /** An agent started the chain of calls. */
  readonly agentCall?: boolean | undefined;
  /** `elevated` is not taken over: only the operation's own rule can grant it. */
  readonly access?: AccessContext | undefined;
}

/** The one form in which results and failures leave a run, and in which a body's calls to the host are answered. */
export type OpEnvelope =
  | { readonly ok: true; readonly value?: unknown }
  | {
      readonly ok: false;
      readonly error: string;
      readonly code?: string | undefined;
      /** The message was written for whoever triggered the failure. */
      readonly expected?: boolean | undefined;
    };
