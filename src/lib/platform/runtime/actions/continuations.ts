// Two sides may want to run the rest of a chain that waits on an agent: the chain itself, when its turn ends, and a page
// that opens the session again and finds the chain's record. Here each side learns what the other has done in this
// window, so that exactly one of them runs it.

/** Record id to whether the rest of its chain is settled; pending while the chain still follows its turn. */
const chains = new Map<string, Promise<boolean>>();

/** Says that a side takes care of a record. It must call the answer when it is done: with `false` it leaves the record. */
export function holdContinuation(recordId: string): (settled: boolean) => void {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  chains.set(recordId, promise);
  return settled => {
    if (!settled) chains.delete(recordId);
    resolve(settled);
  };
}

/** Waits while a chain of this window follows the record's turn. True when nothing is left to do. */
export async function continuationSettled(recordId: string): Promise<boolean> {
  return (await chains.get(recordId)) ?? false;
}
