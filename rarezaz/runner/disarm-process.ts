/** The members of `process` that Node itself and the IPC channel still use. */
const NEEDED: ReadonlySet<string | symbol> = new Set([
  ...['_events', '_eventsCount', '_maxListeners', 'domain', 'emitWarning', 'nextTick', '_tickCallback'],
  ...['_exiting', 'exitCode', '_fatalException', 'version', 'versions', 'platform', 'arch', 'pid', 'env'],
  ...['send', '_send', 'connected', 'channel', 'disconnect', '_disconnect', '_handleQueue', '_pendingMessage'],
]);

/**
 * Strips `process` of everything an operation body could use if it escaped its context. The permission model doesn't
 * cover signals, and SIGUSR1 opens the inspector of any Node process, including the host; access to Node's modules
 * would be worse.
 */
export function disarmProcess(): void {
  for (const name of Reflect.ownKeys(process)) {
    if (!NEEDED.has(name)) Reflect.deleteProperty(process, name);
  }
}
