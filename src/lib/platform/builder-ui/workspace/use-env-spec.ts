import { useEffect, useState } from 'react';
import type { EnvBuildStatus, EnvDescription } from '#rarezaz/shared/app-console.ts';
import { requestApp } from '../api/app-api.ts';

export const ENV_BUILD_POLL_MS = 3000;

export interface EnvSpecState {
  /** The last description that arrived. It stays during a reload. */
  readonly spec: EnvDescription | null;
  readonly status: EnvBuildStatus | null;
  readonly isLoading: boolean;
  readonly error: string | null;
}

/** Loads the app's environment and polls its build status. A change of `refreshTick` restarts both. */
export function useEnvSpec(appId: string, refreshTick: unknown): EnvSpecState {
  const [state, setState] = useState<EnvSpecState>({ spec: null, status: null, isLoading: true, error: null });

  // biome-ignore lint/correctness/useExhaustiveDependencies: refreshTick is there to re-run the effect
  useEffect(() => {
    let isCurrent = true;
    const update = (fields: Partial<EnvSpecState>) => {
      if (isCurrent) setState(before => ({ ...before, ...fields }));
    };
    const load = async () => {
      update({ isLoading: true, error: null });
      const reply = await requestApp<EnvDescription>(appId, 'GET', '/env-spec');
      if (!reply.ok) return update({ isLoading: false, error: reply.message });
      update({
        isLoading: false,
        spec: reply.body.image && reply.body.runtime ? (reply.body as EnvDescription) : null,
      });
    };
    const poll = async () => {
      const reply = await requestApp<EnvBuildStatus>(appId, 'GET', '/env-spec/build-status');
      if (reply.ok && reply.body.state) update({ status: reply.body as EnvBuildStatus });
    };
    void load();
    void poll();
    const timer = setInterval(poll, ENV_BUILD_POLL_MS);
    return () => {
      isCurrent = false;
      clearInterval(timer);
    };
  }, [appId, refreshTick]);

  return state;
}
