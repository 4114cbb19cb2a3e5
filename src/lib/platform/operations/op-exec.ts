import type { AccessContext } from '../dsl/access/access.ts';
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
  /** The access's `elevated` is not taken over: only the operation's own rule can grant that. */
  readonly ctx: OpExecContext;
}

/** For whom a call runs. */
export interface OpExecContext {
  /** A call that belongs to a session leaves a row in its log. */
  readonly sessionId?: string | undefined;
  /** Carried along but never trusted: the user of a call is its viewer. */
  readonly userId?: string | undefined;
  readonly viewer?: CallerIdentity | undefined;
  /**
   * Absent, the rules of the app's published version hold. An app without one is open to all, so a desktop host always
   * brings the access.
   */
  readonly access?: AccessContext | undefined;
  readonly meter?: MeterIdentity | undefined;
  /** A scheduled run acts for the system and for no user. */
  readonly scheduled?: boolean | undefined;
  /** An AI agent started the chain of calls, which narrows what may be done on the person's machine. */
  readonly agentCall?: boolean | undefined;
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
