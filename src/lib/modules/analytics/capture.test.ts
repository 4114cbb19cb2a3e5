/*
 * Follows three captures through one rejecting `fetch` to show which of them reach the network and
 * what becomes of the failure.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getServerDistinctId, safeCapture } from './capture.ts';

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test('an event needs a project key and a person, and a failure to send it is only a warning', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue();
  const fetch = vi.fn().mockRejectedValue(new Error('offline'));
  vi.stubEnv('KIVO_ANALYTICS_KEY', '');
  safeCapture({ distinctId: 'ada', event: 'no_key' }, { fetch });
  vi.stubEnv('KIVO_ANALYTICS_KEY', 'project');
  safeCapture({ distinctId: getServerDistinctId(), event: 'no_person' }, { fetch });
  safeCapture({ distinctId: 'ada', event: 'lost' }, { fetch });
  // `safeCapture` returns before its request settles, so the warning has to be polled for.
  await expect.poll(() => warned.mock.calls).toEqual([['[posthog] capture(lost) failed:', new Error('offline')]]);
  // The calls without a key or a person return before `fetch`, which leaves only `lost`.
  expect(fetch).toHaveBeenCalledOnce();
});
