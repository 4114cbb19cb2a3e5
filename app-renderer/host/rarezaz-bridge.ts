import type { PopupMenuEntry, RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';

/** What the host gives the page of a desktop app. */
export interface RarezazBridge {
  /** Sends the model on its way and returns at once. */
  publish(model: RarezazIntegrationModel): void;
  /** Hears the ids of the commands that the person chooses. Answers the function that ends the subscription. */
  onCommand(callback: (commandId: string) => void): () => void;
  /** Shows a native menu at the pointer. Answers the place of the chosen entry, or null. */
  popupMenu?(items: readonly PopupMenuEntry[]): Promise<number | null>;
}
