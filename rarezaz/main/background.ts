/** For promises that nobody awaits: logs a rejection, which would otherwise crash the process. */
export function inBackground(label: string, work: Promise<unknown>): void {
  work.catch(error => console.error(`[${label}] failed in the background:`, error));
}

/** Runs a best-effort step and resolves with whether it succeeded. A failure is logged as `prefix` and its message. */
export async function warnOnFailure(prefix: string, step: () => Promise<unknown>): Promise<boolean> {
  try {
    await step();
    return true;
  } catch (error) {
    console.warn(prefix, (error as Error).message);
    return false;
  }
}
