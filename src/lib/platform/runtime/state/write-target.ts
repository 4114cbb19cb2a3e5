import { setPathMutable } from './paths.ts';
import type { RuntimeStore } from './store.ts';

/** The values that one run of an action chain keeps for itself: `$` of its expressions. */
export type ChainScope = Record<string, unknown>;

export const STATE_PREFIX = 'state.';

/** The path in the chain's scope that "$x" or "$.x" names; null for other targets. */
export function localPathFromTarget(target: string): string | null {
  return target.startsWith('$') ? target.slice(target.startsWith('$.') ? 2 : 1) : null;
}

/** Writes to "state." and a path, or to "$" and a path. A target of any other form receives nothing. */
export function applyWriteTarget(store: RuntimeStore, local: ChainScope, target: string, value: unknown): void {
  const localPath = localPathFromTarget(target);
  if (target.startsWith(STATE_PREFIX)) store.getState().setState(target.slice(STATE_PREFIX.length), value);
  else if (localPath !== null) setPathMutable(local, localPath, value);
}
