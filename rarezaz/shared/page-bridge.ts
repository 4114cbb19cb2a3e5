/** All that a page has of the host. */
export interface PageBridge {
  /** Rejects when the host's handler fails; the error then carries the handler's message and its field `ipc`. */
  invoke(channel: string, request?: unknown): Promise<unknown>;
  /** Returns the function that ends the subscription. */
  on(event: string, callback: (payload: unknown) => void): () => void;
  assetUrl(appId: string, name: string, versionId?: string): string;
  /** Whether this is an app's own window. */
  isStandalone(): boolean;
  /** The local path of a file that the person dropped here or picked; "" when there is none. */
  pathForFile(file: File): string;
}

declare global {
  interface Window {
    /** Absent where the page runs outside the host's windows. */
    readonly kivoRarezaz?: PageBridge;
  }
}
