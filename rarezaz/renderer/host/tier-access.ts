import { useEffect, useReducer, useState } from 'react';
import type { CloudStatus, TierAccess } from '#rarezaz/shared/cloud.ts';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { followReply } from './follow-reply.ts';

const NO_ACCESS: TierAccess = { tiers: [], creditBalanceMicro: 0 };

/** Has no tiers while loading, or if the service offers none. After a failure it keeps the previous ones. */
export function useTierAccess(cloud: CloudStatus): readonly [TierAccess, refresh: () => void] {
  const [access, setAccess] = useState(NO_ACCESS);
  // A new function for each refresh, so that the effect runs again.
  const [request, refresh] = useReducer(newRequest, undefined, newRequest);
  useEffect(() => (cloud.loggedIn ? followReply([], request, setAccess, NO_ACCESS) : undefined), [cloud, request]);
  return [access, refresh];
}

const newRequest = () => () => invokeHost('cloud.tierAccess');
