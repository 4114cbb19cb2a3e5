import { createHash } from 'node:crypto';

/** A repeatable source of whole numbers from 0 to `below - 1`. */
export function seededRandom(seed: number): (below: number) => number {
  let draws = 0;
  return below => createHash('sha256').update(`${seed}:${draws++}`).digest().readUInt32BE() % below;
}
