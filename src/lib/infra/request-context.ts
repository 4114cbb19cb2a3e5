// Per-request overrides of the process-wide handles in a cloud deployment. The desktop host never sets them.
import { AsyncLocalStorage } from 'node:async_hooks';
import type { CloudEnv } from './cloud-env.ts';
import type { Db } from './db/handle.ts';
import type { ObjectStore } from './storage/stored-object.ts';

export interface RequestContext {
  readonly db?: Db;
  readonly objectStore?: ObjectStore;
  readonly env?: CloudEnv;
  /** The headers of the incoming request. */
  readonly headers?: Headers;
  /** The service's sign-in sessions: the name of their cookie, and the user of a valid session token. */
  readonly signIn?: { readonly cookie: string; userIdOf(token: string): Promise<string | null> };
  /** The public URL of a stored object, if the service serves it from a public store. */
  readonly publicAssetUrl?: (objectKey: string) => string | null;
}

const current = new AsyncLocalStorage<RequestContext>();

/** Runs `run` and its async continuations in the context. A saved context can be re-entered for deferred work. */
export const runWithRequestContext = <T>(context: RequestContext, run: () => T): T => current.run(context, run);

export const getRequestContext = (): RequestContext | undefined => current.getStore();
export const getContextDb = (): Db | undefined => current.getStore()?.db;
export const getContextObjectStore = (): ObjectStore | undefined => current.getStore()?.objectStore;
export const getContextEnv = (): CloudEnv | undefined => current.getStore()?.env;

/** The value of one of the incoming request's cookies, as sent. */
export function getRequestCookie(name: string): string | undefined {
  const cookies = current.getStore()?.headers?.get('cookie')?.split(';') ?? [];
  return cookies
    .map(cookie => cookie.trim())
    .find(cookie => cookie.startsWith(`${name}=`))
    ?.slice(name.length + 1);
}
