import { memoized } from '#infra/request-memo.ts';
import { readSetting } from './settings.ts';

/** Whether open-source apps may be remixed: only when the setting is exactly true. */
export const isRemixEnabled = (): Promise<boolean> =>
  memoized('apps.allowRemix', async () => (await readSetting('apps.allowRemix')) === true);
