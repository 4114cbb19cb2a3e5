import { afterEach, expect, test, vi } from 'vitest';
import { createScriptedBridge } from '#test/fakes/scripted-bridge.ts';
import { fetchCloudMe, invalidateCloudMe } from './cloud-me.ts';

afterEach(() => vi.unstubAllGlobals());

test('caches a user until invalidated, but never a null or a failure', async () => {
  const me = vi.fn().mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('offline'));
  me.mockResolvedValueOnce({ id: 'ada' }).mockResolvedValueOnce({ id: 'grace' });
  vi.stubGlobal('window', { kivoRarezaz: createScriptedBridge({ 'cloud.me': me }) });
  for (const id of [undefined, undefined, 'ada', 'ada']) expect((await fetchCloudMe())?.id).toBe(id);
  invalidateCloudMe();
  expect((await fetchCloudMe())?.id).toBe('grace');
});
