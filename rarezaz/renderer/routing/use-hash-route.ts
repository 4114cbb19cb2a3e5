import { useSyncExternalStore } from 'react';

export const currentRoute = (): string => location.hash.slice(1) || '/';

function subscribe(onChange: () => void): () => void {
  window.addEventListener('hashchange', onChange);
  return () => window.removeEventListener('hashchange', onChange);
}

export type SetRoute = (route: string) => void;

const setRoute: SetRoute = route => {
  location.hash = route;
};

/** The window's route is the fragment of its address, whoever wrote it. */
export const useHashRoute = (): readonly [route: string, setRoute: SetRoute] => [
  useSyncExternalStore(subscribe, currentRoute),
  setRoute,
];
