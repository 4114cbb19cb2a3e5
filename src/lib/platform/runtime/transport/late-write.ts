const LATE_WRITE_EVENT = 'kivo:late-write';

/** Undefined in headless runs. */
declare const window: EventTarget | undefined;

/** Tells the session on screen about a write by one that has left it, or by an operation that had returned. */
export function notifyLateWrite(appId: string): void {
  if (typeof window !== 'undefined') window.dispatchEvent(new CustomEvent(LATE_WRITE_EVENT, { detail: appId }));
}

/** Returns a function that unsubscribes. */
export function onLateWrite(appId: string, listener: () => void): () => void {
  const forward = (event: Event) => (event as CustomEvent).detail === appId && listener();
  window?.addEventListener(LATE_WRITE_EVENT, forward);
  return () => window?.removeEventListener(LATE_WRITE_EVENT, forward);
}
