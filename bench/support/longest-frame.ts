import type { Page } from 'playwright-core';

/** The longest time between two animation frames of the page while `run` lasts. */
export async function longestFrameMs(page: Page, run: () => Promise<unknown>): Promise<number> {
  const frames = await page.evaluateHandle(() => {
    let last = performance.now();
    const record = { longest: 0, running: true };
    requestAnimationFrame(function onFrame(now) {
      record.longest = Math.max(record.longest, now - last);
      last = now;
      if (record.running) requestAnimationFrame(onFrame);
    });
    return record;
  });
  await run();
  return frames.evaluate(record => {
    record.running = false;
    return record.longest;
  });
}
