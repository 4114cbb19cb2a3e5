import { setPathMutable } from './paths.ts';
import type { RuntimeStore } from './store.ts';

/** The local variables of one run of an action chain: `$` in its expressions. */
export type ChainScope = Record<string, unknown>;

export const STATE_PREFIX = 'state.';

/** The path in the chain's scope that "$x" or "$.x" names; null for other targets. */
export function localPathFromTarget(target: string): string | null {
  return target.startsWith('$') ? target.slice(target.startsWith('$.') ? 2 : 1) : null;
}

/** Writes to a "state.path" or "$path" target. Other targets are ignored. */
export function applyWriteTarget(store: RuntimeStore, local: ChainScope, target: string, value: unknown): void {
  const localPath = localPathFromTarget(target);
  if (target.startsWith(STATE_PREFIX)) store.getState().setState(target.slice(STATE_PREFIX.length), value);
  else if (localPath !== null) setPathMutable(local, localPath, value);
}
