import axe from 'axe-core';
import type { Page } from 'playwright-core';

declare const window: { axe: typeof axe };

/** What axe-core rates serious or critical on the page, one line for each element. */
export async function seriousAccessibilityFindings(page: Page): Promise<string[]> {
  // Evaluated, since the host's content security policy refuses script tags.
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate(async () => {
    // Text that is still fading in has too little contrast.
    const finite = document.getAnimations().filter(each => each.effect?.getTiming().iterations !== Infinity);
    await Promise.allSettled(finite.map(animation => animation.finished));
    return window.axe.run({ resultTypes: ['violations'] });
  });
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`));
}
