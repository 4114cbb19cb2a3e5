import { eq } from 'drizzle-orm';
import { db } from '#infra/db/db.ts';
import { systemSettings } from '#infra/db/schema.ts';
import { memoized } from '#infra/request-memo.ts';

/** Whether open-source apps may be remixed: only when the setting is true itself. */
export const isRemixEnabled = (): Promise<boolean> =>
  memoized('apps.allowRemix', async () => {
    const setting = db.select().from(systemSettings).where(eq(systemSettings.key, 'apps.allowRemix'));
    return (await setting.get())?.value === true;
  });
