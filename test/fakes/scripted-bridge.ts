/*
 * Stands in for the host when page code is tested without one. Calls go from the page to the
 * script's functions and are recorded on the way; events go the other way, from the test's `emit`
 * to the callbacks that the page has subscribed.
 */
import type { HostCalls, HostChannel, HostEvent, HostEvents } from '#rarezaz/shared/api.ts';
import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';

/**
 * Each channel's function gets that channel's request type and must return its reply, directly or
 * as a promise.
 */
export type HostScript = {
  readonly [Channel in HostChannel]?: (
    request: HostCalls[Channel]['request'],
  ) => HostCalls[Channel]['reply'] | Promise<HostCalls[Channel]['reply']>;
};

export interface ScriptedBridge extends PageBridge {
  /** The recorded calls. */
  readonly calls: (readonly [channel: string, request?: unknown])[];
  emit<Event extends HostEvent>(event: Event, payload: HostEvents[Event]): void;
  /** The number of active subscriptions. */
  readonly listening: number;
}

/** A fake host for page code: replies from the script, and rejects channels that the script lacks. */
export function createScriptedBridge(script: HostScript, isStandalone = false): ScriptedBridge {
  const calls: ScriptedBridge['calls'] = [];
  // Holds a new object per subscription, so a callback that is registered twice is called twice
  // and removed one at a time.
  const subscriptions = new Set<{ readonly event: string; readonly callback: (payload: never) => void }>();
  return {
    calls,
    get listening() {
      return subscriptions.size;
    },
    async invoke(channel, request) {
      // Recorded before the lookup, so rejected calls show up too. A call without a request is
      // recorded as `[channel]`, not as a pair with undefined.
      calls.push(request === undefined ? [channel] : [channel, request]);
      const answer = script[channel as HostChannel] as ((request: unknown) => unknown) | undefined;
      if (!answer) throw new Error(`no answer to ${channel}`);
      return answer(request);
    },
    on(event, callback) {
      const subscription = { event, callback };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
    emit(event, payload) {
      // Only callbacks of the same event run, in the order of subscription, before `emit` returns.
      for (const each of subscriptions) if (each.event === event) each.callback(payload as never);
    },
    assetUrl: (...parts) => parts.filter(Boolean).join('/'),
    isStandalone: () => isStandalone,
    // Only names that begin with "local" have a path: `local.txt` gives `/home/local.txt`, and
    // `other.txt` gives an empty string.
    pathForFile: file => (file.name.startsWith('local') ? `/home/${file.name}` : ''),
  };
}
