import { networkInterfaces } from 'node:os';

const CHECK_MS = 3000;
/** Timers stand still while the machine sleeps, so the first check after that comes this much too late. */
const MIN_SLEEP_MS = 10_000;

export interface ConnectionWatch {
  /** Aborts once the open connections must be dead. */
  readonly lost: AbortSignal;
  stop(): void;
}

/**
 * Notices that the machine has slept or has changed networks. Connections then die without an error, and TCP would
 * take minutes to report it.
 */
export function watchConnection(readAddresses = localAddresses): ConnectionWatch {
  const lost = new AbortController();
  let checkedAt = Date.now();
  let addresses = readAddresses();
  let isSuspect = false;
  const timer = setInterval(() => {
    const before = { checkedAt, addresses };
    checkedAt = Date.now();
    addresses = readAddresses();
    if (checkedAt - before.checkedAt > CHECK_MS + MIN_SLEEP_MS || addresses !== before.addresses) isSuspect = true;
    // Only when the network is back and settled: a new connection would fail before.
    else if (isSuspect && addresses !== '') lost.abort(new Error('the connection was lost'));
  }, CHECK_MS);
  return { lost: lost.signal, stop: () => clearInterval(timer) };
}

/** The addresses with which this machine reaches others. Link-local ones come and go with containers. */
const localAddresses = (): string =>
  Object.values(networkInterfaces())
    .flatMap(addresses => addresses ?? [])
    .filter(({ internal, address }) => !internal && !address.startsWith('fe80'))
    .map(({ address }) => address)
    .sort()
    .join();
