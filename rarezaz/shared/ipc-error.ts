/** The form in which a failure crosses to a page: as the field `ipc` of the error, or at the end of a stream. */
export interface IpcErrorEnvelope {
  readonly __kivoIpcError: true;
  readonly message: string;
  /** An HTTP status, or the host's own in the same sense. Absent for failures that nobody has classed. */
  readonly status?: number | undefined;
  readonly code?: string | undefined;
}
