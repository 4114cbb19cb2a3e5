/** What the runtime itself and its message channel go on using. */
const NEEDED: ReadonlySet<string | symbol> = new Set([
  ...['_events', '_eventsCount', '_maxListeners', 'domain', 'emitWarning', 'nextTick', '_tickCallback'],
  ...['_exiting', 'exitCode', '_fatalException', 'version', 'versions', 'platform', 'arch', 'pid', 'env'],
  ...['send', '_send', 'connected', 'channel', 'disconnect', '_disconnect', '_handleQueue', '_pendingMessage'],
]);

/**
 * Takes from `process` all that a body could use, should it ever get there. The permission model lets signals pass, and
 * one of them opens the debugger of any process, the host's too; the runtime's modules could do more harm still.
 */
export function disarmProcess(): void {
  for (const name of Reflect.ownKeys(process)) {
    if (!NEEDED.has(name)) Reflect.deleteProperty(process, name);
  }
}
