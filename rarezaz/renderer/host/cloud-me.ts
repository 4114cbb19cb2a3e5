import { useEffect, useState } from 'react';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';

let lookup: Promise<CloudUser | null> | undefined;

/** The signed-in user. The lookup is cached for all screens; a failed one is retried on the next call. */
export function fetchCloudMe(): Promise<CloudUser | null> {
  lookup ??= invokeHost('cloud.me').catch(() => {
    lookup = undefined;
    return null;
  });
  return lookup;
}

export function useCloudMe(isSignedIn: boolean): CloudUser | null {
  const [user, setUser] = useState<CloudUser | null>(null);
  useEffect(() => {
    if (!isSignedIn) {
      lookup = undefined;
      setUser(null);
      return;
    }
    let isCurrent = true;
    void fetchCloudMe().then(found => isCurrent && setUser(found));
    return () => {
      isCurrent = false;
    };
  }, [isSignedIn]);
  return user;
}
