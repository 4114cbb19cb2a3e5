/** The window event that notifies the surrounding page of a session's new name. */
export const SESSION_RENAMED_EVENT = 'kivo:session-renamed';

/** Undefined in headless runs. */
declare const window: EventTarget | undefined;

export function notifySessionRenamed(sessionId: string, name: string, animate = false): void {
  if (typeof window === 'undefined') return;
  window.dispatchEvent(new CustomEvent(SESSION_RENAMED_EVENT, { detail: { sessionId, name, animate } }));
}

/** Returns a function that unsubscribes. */
export function onSessionRenamed(listener: (renamed: { sessionId: string; name: string }) => void): () => void {
  const forward = (event: Event) => listener((event as CustomEvent).detail);
  window?.addEventListener(SESSION_RENAMED_EVENT, forward);
  return () => window?.removeEventListener(SESSION_RENAMED_EVENT, forward);
}
