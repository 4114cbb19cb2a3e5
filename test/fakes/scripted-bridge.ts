import type { HostCalls, HostChannel, HostEvent, HostEvents } from '#rarezaz/shared/api.ts';
import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';

export type HostScript = {
  readonly [Channel in HostChannel]?: (
    request: HostCalls[Channel]['request'],
  ) => HostCalls[Channel]['reply'] | Promise<HostCalls[Channel]['reply']>;
};

export interface ScriptedBridge extends PageBridge {
  /** What the page asked, as channel and request. */
  readonly calls: (readonly [channel: string, request?: unknown])[];
  emit<Event extends HostEvent>(event: Event, payload: HostEvents[Event]): void;
  /** How many subscriptions are open. */
  readonly listening: number;
}

/** Plays the host to code of its pages: answers by the script, and refuses what the script doesn't name. */
export function createScriptedBridge(script: HostScript, isStandalone = false): ScriptedBridge {
  const calls: ScriptedBridge['calls'] = [];
  const subscriptions = new Set<{ readonly event: string; readonly callback: (payload: never) => void }>();
  return {
    calls,
    get listening() {
      return subscriptions.size;
    },
    async invoke(channel, request) {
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
      for (const each of subscriptions) if (each.event === event) each.callback(payload as never);
    },
    assetUrl: (...parts) => parts.filter(Boolean).join('/'),
    isStandalone: () => isStandalone,
    pathForFile: file => (file.name.startsWith('local') ? `/home/${file.name}` : ''),
  };
}
