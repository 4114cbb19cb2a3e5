// A chain that awaits an agent can be continued by the chain itself, when the turn ends, or by a page that reopens the
// session and finds its record. This lock ensures that only one of them does.

/** By record id: whether the continuation was handled. Pending while the chain still follows its turn. */
const chains = new Map<string, Promise<boolean>>();

/** Takes the lock on a record. Call the returned function to release it; `false` leaves the record to others. */
export function holdContinuation(recordId: string): (settled: boolean) => void {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  chains.set(recordId, promise);
  return settled => {
    if (!settled) chains.delete(recordId);
    resolve(settled);
  };
}

/** Waits for the record's lock. Resolves with true if the continuation was already handled. */
export async function continuationSettled(recordId: string): Promise<boolean> {
  return (await chains.get(recordId)) ?? false;
}
