import type { PopupMenuEntry, RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';

/** The host's API for the page of a desktop app. */
export interface RarezazBridge {
  /** Sends the model to the host without waiting for a reply. */
  publish(model: RarezazIntegrationModel): void;
  /** Subscribes to the ids of commands that the user chooses. Returns the unsubscribe function. */
  onCommand(callback: (commandId: string) => void): () => void;
  /** Shows a native menu at the pointer. Resolves with the index of the chosen entry, or null. */
  popupMenu?(items: readonly PopupMenuEntry[]): Promise<number | null>;
}
