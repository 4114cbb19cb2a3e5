import type { OperationContext } from './operation.ts';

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

/**
 * The calling context. `userId` is carried along but never trusted: a run's user is its viewer. Nor is the access's
 * `elevated` taken over, which only the operation's own rule can grant.
 */
export type OpExecContext = Pick<
  OperationContext,
  'sessionId' | 'userId' | 'viewer' | 'meter' | 'scheduled' | 'agentCall' | 'access'
>;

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
