// A small running app for tests in the browser: it shows the time through a query, and knows one key.
import { type ReactNode, useEffect } from 'react';
import { IntlProvider } from 'use-intl';
import { interpolate } from '#platform/dsl/expression/templates.ts';
import { createQueryManager } from '#platform/runtime/query-manager.ts';
import { useActionDeps, useEvalContext, useScheduler } from '#platform/runtime/runtime-hooks.ts';
import { RuntimeProvider } from '#platform/runtime/runtime-provider.tsx';
import type { RuntimeMode } from '#platform/runtime/scheduler.ts';
import { createRuntimeStore } from '#platform/runtime/store.ts';

/** What happened on the page so far. */
export const seen = { fetches: [] as unknown[], keys: 0, signals: new Set<AbortSignal>() };

function newSession() {
  const store = createRuntimeStore();
  const queryManager = createQueryManager(store, {
    appId: 'app',
    querySpecs: { clock: { operation: 'clock', params: { at: '{{ now }}' } } },
    opFetcher: async (_, { at }) => {
      seen.fetches.push(at);
      return at;
    },
  });
  return { store, queryManager };
}
export const sessions = [newSession(), newSession()] as const;

function Clock(): ReactNode {
  return <p>{String(interpolate('{{ now }} {{ query.clock }}', useEvalContext()))}</p>;
}

function Key(): ReactNode {
  const scheduler = useScheduler();
  seen.signals.add(useActionDeps().signal);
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
  return <input />;
}

export function App({
  session = 0,
  usesNow = true,
  mode = 'app',
}: {
  session?: 0 | 1;
  usesNow?: boolean;
  mode?: RuntimeMode;
}): ReactNode {
  return (
    <IntlProvider locale="en" messages={{ runtime: {} }}>
      <RuntimeProvider appId="app" collectionNames={[]} usesNow={usesNow} mode={mode} {...sessions[session]}>
        <Clock />
        <Clock />
        <Key />
      </RuntimeProvider>
    </IntlProvider>
  );
}
