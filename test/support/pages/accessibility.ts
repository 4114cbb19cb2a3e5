import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type axe from 'axe-core';
import type { Page } from 'playwright-core';

declare const window: { axe: typeof axe };

/** The package's entry point is more than twice as long, and reaching the page takes longer than the check. */
const AXE = readFileSync(join(import.meta.dirname, '../../../node_modules/axe-core/axe.min.js'), 'utf8');

/** What axe-core rates serious or critical on the page, one line for each element. */
export async function seriousAccessibilityFindings(page: Page): Promise<string[]> {
  // Evaluated, since the host's content security policy refuses script tags.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(AXE);
  const { violations } = await page.evaluate(async () => {
    // Text that is fading in has too little contrast, and a fade may also start during the check.
    const noFades = new CSSStyleSheet();
    noFades.replaceSync('*, ::before, ::after { transition: none !important; animation: none !important }');
    document.adoptedStyleSheets.push(noFades);
    const results = await window.axe.run({ resultTypes: ['violations'] });
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== noFades);
    return results;
  });
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`));
}
