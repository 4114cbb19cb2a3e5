import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EvalContext } from '#platform/dsl/expression/context.ts';
import { evaluate } from '#platform/dsl/expression/evaluate.ts';
import { createRuntimeStore } from '../state/store.ts';
import { createQueryManager } from './query-manager.ts';
import { createRenderContext } from './render-context.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('reading a query through an old context does not fetch it with stale params', async () => {
  const store = createRuntimeStore({ state: { text: 'a' } });
  const fetched: unknown[] = [];
  const queryManager = createQueryManager(store, {
    appId: 'app',
    querySpecs: { found: { operation: 'search', params: { text: '{{ state.text }}' } } },
    opFetcher: async (_, { text }) => fetched.push(text),
  });
  const options = {
    store,
    queryManager,
    collectionNames: new Set<string>(),
    usesNow: false,
    locale: 'en',
    viewer: null,
  };
  const currentContext = createRenderContext(options);
  const read = async (context: EvalContext) => {
    evaluate('query.found', context);
    await vi.advanceTimersByTimeAsync(1000);
  };
  const atStart = currentContext();
  await read(atStart);
  store.getState().setState('text', 'b');
  await read(currentContext());
  await read(atStart);
  await read(currentContext());
  expect(fetched).toEqual(['a', 'b']);
});
