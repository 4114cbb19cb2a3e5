// A small running app for browser tests: it shows the time through a query and binds one key.
import { type ReactNode, useEffect, useLayoutEffect } from 'react';
import { IntlProvider } from 'use-intl';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { createQueryManager } from '#platform/runtime/queries/query-manager.ts';
import { PendingInvokeResumer } from '#platform/runtime/react/pending-invoke-resumer.tsx';
import { useActionDeps, useEvalContext, useScheduler } from '#platform/runtime/react/runtime-hooks.ts';
import { RuntimeProvider } from '#platform/runtime/react/runtime-provider.tsx';
import type { RuntimeMode } from '#platform/runtime/scheduler/scheduler.ts';
import { createRuntimeStore } from '#platform/runtime/state/store.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';
import { scriptedTransport } from '#test/fakes/scripted-transport.ts';

/** What happened on the page so far. */
export const seen = {
  fetches: [] as unknown[],
  keys: 0,
  signals: new Set<AbortSignal>(),
  /** For each unmounted page, whether its signal was aborted right afterwards. */
  endings: [] as boolean[],
};

/**
 * The query manager must work on the same store that the provider gets, so the two are made and
 * handed on as a pair. They belong to the module, not to a mounted page, and keep their contents
 * when `App` unmounts.
 */
function newSession(state: SessionState = {}) {
  const store = createRuntimeStore({ state });
  const queryManager = createQueryManager(store, {
    appId: 'app',
    querySpecs: { clock: { operation: 'clock', params: { at: '{{ now }}' } } },
    // Answers with the time it was asked for, so `query.clock` shows when the query last ran,
    // beside the current `now`.
    opFetcher: async (_, { at }) => {
      seen.fetches.push(at);
      return at;
    },
  });
  return { store, queryManager };
}

/** The last one was closed while a chain waited for an agent, whose turn has ended since. */
export const sessions = [
  newSession(),
  newSession(),
  newSession({
    __pendingInvokes: {
      r: {
        id: 'r',
        agentName: 'main',
        binding: { text: '$.text' },
        tail: [{ type: 'state.set', target: 'text', value: '{{ $.text }}' }],
        local: {},
        startedAt: Date.now(),
      },
    },
  }),
] as const;

/**
 * The outcome's id matches the pending invoke of the third session. Its output holds `text: 'Hi'`,
 * which the binding picks out and the `state.set` in the tail stores under `text`.
 */
const transport = scriptedTransport({
  fetchInvokeOutcomes: async () => [{ invokeId: 'r', status: 'ok', output: { text: 'Hi' }, at: Date.now() }],
});

function Clock(): ReactNode {
  return <p>{String(interpolate('{{ now }} {{ query.clock }}', useEvalContext()))}</p>;
}

/**
 * Adds its abort signal to a set, so repeated renders with one signal count once, while a new
 * signal makes the set grow.
 */
function Key(): ReactNode {
  const scheduler = useScheduler();
  const { signal } = useActionDeps();
  seen.signals.add(signal);
  // The microtask lets the synchronous rest of the unmount finish before `aborted` is read. Read
  // directly in the cleanup, it could miss an abort that comes later in the same unmount.
  useLayoutEffect(() => () => queueMicrotask(() => seen.endings.push(signal.aborted)), [signal]);
  // What `registerKey` returns serves as the cleanup, so a change of scheduler ends the old
  // binding before the new one is made.
  useEffect(
    () =>
      scheduler.registerKey({
        id: 'save',
        event: 'keydown',
        keyCombo: 'mod+s',
        fire: () => void seen.keys++,
        allowRepeat: false,
        ignoreEditable: true,
        preventDefault: true,
      }),
    [scheduler],
  );
  // A field to type in, which gives `ignoreEditable` something to apply to.
  return <input />;
}

/**
 * Sessions 0 and 1 both start empty, so switching between them changes the store and query manager
 * while every other prop stays the same.
 */
export function App({
  session = 0,
  usesNow = true,
  mode = 'app',
}: {
  session?: 0 | 1 | 2;
  usesNow?: boolean;
  mode?: RuntimeMode;
}): ReactNode {
  return (
    <IntlProvider locale="en" messages={{ runtime: {} }}>
      <RuntimeProvider
        appId="app"
        sessionId="session"
        transport={transport}
        collectionNames={[]}
        usesNow={usesNow}
        mode={mode}
        {...sessions[session]}
      >
        <Clock />
        <Clock />
        <Key />
        <PendingInvokeResumer />
      </RuntimeProvider>
    </IntlProvider>
  );
}
