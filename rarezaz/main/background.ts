/** For promises that nobody awaits: logs a rejection, which would otherwise crash the process. */
export function inBackground(what: string, work: Promise<unknown>): void {
  work.catch(error => console.error(`[${what}] failed in the background:`, error));
}
