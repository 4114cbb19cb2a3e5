/** The host API exposed to pages as `window.kivoRarezaz`. */
export interface PageBridge {
  /** Rejects when the host's handler throws; the error carries the handler's message and its `ipc` field. */
  invoke(channel: string, request?: unknown): Promise<unknown>;
  /** Returns the unsubscribe function. */
  on(event: string, callback: (payload: unknown) => void): () => void;
  assetUrl(appId: string, name: string, versionId?: string): string;
  /** Whether this is an app's own window. */
  isStandalone(): boolean;
  /** The local path of a file that the user dropped or picked; "" if it has none. */
  pathForFile(file: File): string;
}

declare global {
  interface Window {
    /** Absent if the page runs outside a host window. */
    readonly kivoRarezaz?: PageBridge;
  }
}
