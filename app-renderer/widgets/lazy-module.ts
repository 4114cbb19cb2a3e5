import { useSyncExternalStore } from 'react';

export interface LazyModule<Module> {
  /** Resolves once it has loaded or failed to. */
  load(): Promise<void>;
  subscribe(onLoad: () => void): () => void;
  get(): Module | undefined;
}

/**
 * A module that is imported when a component first uses it. Unlike with `React.lazy`, a failed import is logged under
 * `scope` instead of crashing the app, and Suspense doesn't hold the content back once it has loaded.
 */
export function lazyModule<Module>(scope: string, fetch: () => Promise<Module>): LazyModule<Module> {
  let module: Module | undefined;
  const load = async () => {
    try {
      module ??= await fetch();
    } catch (error) {
      console.error(`[${scope}]`, error);
    }
  };
  return {
    load,
    get: () => module,
    subscribe(onLoad) {
      let subscribed = true;
      if (!module) void load().then(() => subscribed && onLoad());
      return () => {
        subscribed = false;
      };
    },
  };
}

const DISABLED_MODULE: Omit<LazyModule<never>, 'load'> = { get: () => undefined, subscribe: () => () => {} };

/** Undefined until the module has loaded, and while it isn't wanted. */
export function useLazyModule<Module>(module: LazyModule<Module>, isWanted = true): Module | undefined {
  const { subscribe, get } = isWanted ? module : DISABLED_MODULE;
  return useSyncExternalStore<Module | undefined>(subscribe, get);
}
