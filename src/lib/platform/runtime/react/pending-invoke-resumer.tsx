import { useEffect, useEffectEvent } from 'react';
import { resumePendingInvokes } from '../actions/invoke-resumer.ts';
import type { Activity } from '../state/store.ts';
import { useActionDeps, useRuntime } from './runtime-hooks.ts';

/** Renders nothing. On mount, resumes the chains that the session's previous page left awaiting an agent. */
export function PendingInvokeResumer({ activities = [] }: { activities?: readonly Activity[] | undefined }): null {
  const { mode, readOnly, renderContext } = useRuntime();
  const deps = useActionDeps();
  const { signal, sessionId } = deps;
  const resume = useEffectEvent(() => {
    if (readOnly || mode === 'static-preview' || !sessionId) return;
    resumePendingInvokes({ ...deps, sessionId, currentContext: renderContext, activities }).catch(error =>
      console.error('[kivo] waiting actions could not be resumed:', error),
    );
  });
  useEffect(() => {
    if (!signal.aborted) resume();
  }, [signal]);
  return null;
}
