import { useSyncExternalStore } from 'react';

export interface LazyModule<Module> {
  subscribe(onLoad: () => void): () => void;
  get(): Module | undefined;
}

/**
 * A module that is imported when a component first uses it. Unlike with `React.lazy`, a failed import is logged under
 * `scope` instead of crashing the app, and Suspense doesn't hold the content back once it has loaded.
 */
export function lazyModule<Module>(scope: string, load: () => Promise<Module>): LazyModule<Module> {
  let module: Module | undefined;
  return {
    get: () => module,
    subscribe(onLoad) {
      let subscribed = true;
      if (!module) {
        load().then(
          loaded => {
            module = loaded;
            if (subscribed) onLoad();
          },
          error => console.error(`[${scope}]`, error),
        );
      }
      return () => {
        subscribed = false;
      };
    },
  };
}

/** Undefined until the module has loaded. */
export const useLazyModule = <Module>({ subscribe, get }: LazyModule<Module>): Module | undefined =>
  useSyncExternalStore(subscribe, get);
