/** The window event that notifies the surrounding page of a session's new name. */
export const SESSION_RENAMED_EVENT = 'kivo:session-renamed';

/** Undefined in headless runs. */
declare const window: EventTarget | undefined;

export function notifySessionRenamed(sessionId: string, name: string, animate = false): void {
  if (typeof window === 'undefined') return;
  window.dispatchEvent(new CustomEvent(SESSION_RENAMED_EVENT, { detail: { sessionId, name, animate } }));
}
