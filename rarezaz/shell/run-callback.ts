/**
 * Calls the host back for a click or a key. This runs inside a socket's event handler, where a throw would crash the
 * host.
 */
export function runCallback(callback: (() => void) | undefined): void {
  try {
    callback?.();
  } catch (error) {
    console.error('[shell] a command failed:', error);
  }
}
