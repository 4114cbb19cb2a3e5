/** An error serialised for a page: in the `ipc` field of a rejection, or in a stream's "end" frame. */
export interface IpcErrorEnvelope {
  readonly __kivoIpcError: true;
  readonly message: string;
  /** An HTTP status, from the service or assigned by the host. Absent for unclassified errors. */
  readonly status?: number | undefined;
  readonly code?: string | undefined;
}
