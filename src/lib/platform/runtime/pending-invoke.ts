import type { ActionList } from '../dsl/actions.ts';

/** The rest of an action chain that waits on an agent's turn, kept in the session state so that it survives the window. */
export interface PendingInvokeRecord {
  /** Goes with the turn, so that its outcome can name the record. */
  readonly id: string;
  readonly agentName: string;
  /** Output field to write target. */
  readonly binding?: Readonly<Record<string, string>>;
  readonly tail: ActionList;
  /** The chain's scope when the turn started. */
  readonly local: Readonly<Record<string, unknown>>;
  readonly thisCtx?: object;
  readonly startedAt: number;
}

/** The session-state key that holds the records by id. */
export const PENDING_INVOKES_STATE_KEY = '__pendingInvokes';
