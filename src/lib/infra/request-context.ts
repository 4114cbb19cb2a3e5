// Per-request overrides of the process-wide handles in a cloud deployment. The desktop host never sets them.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { CloudEnv } from './cloud-env.ts';
import type { Db } from './db/handle.ts';
import type { ObjectStore } from './storage/stored-object.ts';

export interface RequestContext {
  readonly db?: Db;
  readonly objectStore?: ObjectStore;
  readonly env?: CloudEnv;
}

const current = new AsyncLocalStorage<RequestContext>();

/** Runs `run` and its async continuations in the context. A saved context can be re-entered for deferred work. */
export const runWithRequestContext = <T>(context: RequestContext, run: () => T): T => current.run(context, run);

export const getRequestContext = (): RequestContext | undefined => current.getStore();
export const getContextDb = (): Db | undefined => current.getStore()?.db;
export const getContextObjectStore = (): ObjectStore | undefined => current.getStore()?.objectStore;
export const getContextEnv = (): CloudEnv | undefined => current.getStore()?.env;
