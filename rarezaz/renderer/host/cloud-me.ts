import { useEffect, useState } from 'react';
import { Emitter } from '#base/emitter.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { onReconnect } from './follow-reply.ts';

let lookup: Promise<CloudUser | null> | undefined;
const account = new Emitter<{ changed: [] }>();

/** The signed-in user, cached for all screens. A failure or a null is not cached, so the next call asks again. */
export function fetchCloudMe(): Promise<CloudUser | null> {
  if (lookup) return lookup;
  const started = invokeHost('cloud.me')
    .catch(() => null)
    .then(user => {
      if (!user && lookup === started) lookup = undefined;
      return user;
    });
  lookup = started;
  return started;
}

/** Drops the cached user, and makes every mounted `useCloudMe` ask again. */
export function invalidateCloudMe(): void {
  lookup = undefined;
  account.emit('changed');
}

export function useCloudMe(isSignedIn: boolean): CloudUser | null {
  const [user, setUser] = useState<CloudUser | null>(null);
  useEffect(() => {
    if (!isSignedIn) {
      lookup = undefined;
      setUser(null);
      return;
    }
    let latest: Promise<CloudUser | null> | undefined;
    const load = () => {
      const request = fetchCloudMe();
      latest = request;
      void request.then(found => request === latest && setUser(found));
    };
    load();
    const subscriptions = [account.on('changed', load), onReconnect(() => lookup || load())];
    return () => {
      latest = undefined;
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [isSignedIn]);
  return user;
}
