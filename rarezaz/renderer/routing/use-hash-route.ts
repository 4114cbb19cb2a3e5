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

/** The route is the URL fragment, so changes made outside React are picked up too. */
export const useHashRoute = (): readonly [route: string, setRoute: SetRoute] => [
  useSyncExternalStore(subscribe, currentRoute),
  setRoute,
];
