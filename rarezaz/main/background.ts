/** Lets work go on that nobody waits for. An unhandled rejection would end the process, so a failure is logged. */
export function inBackground(what: string, work: Promise<unknown>): void {
  work.catch(error => console.error(`[${what}] failed in the background:`, error));
}
