import { useEffect, useState } from 'react';
import { invokeHost } from '#rarezaz/shared/invoke-host.ts';
import { followReply } from './follow-reply.ts';

/** The ids of the apps that have a window. Undefined while loading. */
export function useRunningApps(): readonly string[] | undefined {
  const [running, setRunning] = useState<readonly string[]>();
  useEffect(() => followReply(['windows:changed'], () => invokeHost('apps.running'), setRunning, []), []);
  return running;
}
