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
  /** Restricts the run and its nested calls to reads. Set for calls made by an agent. */
  readonly readOnly?: boolean | undefined;
  /** `access.elevated` is ignored: only the operation's own rule can grant it. */
  readonly ctx: OpExecContext;
}

/** The identity and rights of a call. */
export interface OpExecContext {
  /** Calls made in a session are written to its log. */
  readonly sessionId?: string | undefined;
  /** Passed along but never trusted: `viewer` identifies the user. */
  readonly userId?: string | undefined;
  readonly viewer?: CallerIdentity | undefined;
  /**
   * If absent, the rules of the app's published version apply, and to the app's own operations those of the version that
   * the caller runs. The data of an unpublished app is open to everyone, so a desktop host always sets this.
   */
  readonly access?: AccessContext | undefined;
  readonly meter?: MeterIdentity | undefined;
  /** A scheduled run acts for the system and for no user. */
  readonly scheduled?: boolean | undefined;
  /** An AI agent started the call chain, which restricts what it may do on the user's machine. */
  readonly agentCall?: boolean | undefined;
}

/** The result of a run, or of a body's call to the host. */
export type OpEnvelope =
  | { readonly ok: true; readonly value?: unknown }
  | {
      readonly ok: false;
      readonly error: string;
      readonly code?: string | undefined;
      /** The message is meant to be shown to the caller. */
      readonly expected?: boolean | undefined;
    };
