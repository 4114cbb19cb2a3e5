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

const DISABLED_MODULE: LazyModule<never> = { get: () => undefined, subscribe: () => () => {} };

/** Undefined until the module has loaded, and while it isn't wanted. */
export function useLazyModule<Module>(module: LazyModule<Module>, isWanted = true): Module | undefined {
  const { subscribe, get } = isWanted ? module : DISABLED_MODULE;
  return useSyncExternalStore<Module | undefined>(subscribe, get);
}
