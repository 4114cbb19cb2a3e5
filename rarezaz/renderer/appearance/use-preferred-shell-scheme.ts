import { useSyncExternalStore } from 'react';

export type ShellScheme = 'warm' | 'warm-dark';

const preference = globalThis.matchMedia?.('(prefers-color-scheme: dark)');

function subscribe(onChange: () => void): () => void {
  preference?.addEventListener('change', onChange);
  return () => preference?.removeEventListener('change', onChange);
}

/** The colour scheme of the host's own screens. Follows `prefers-color-scheme`. */
export const usePreferredShellScheme = (): ShellScheme =>
  useSyncExternalStore(subscribe, () => (preference?.matches ? 'warm-dark' : 'warm'));
