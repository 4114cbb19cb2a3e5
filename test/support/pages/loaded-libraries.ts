import type { Page } from 'playwright-core';

/** Class names that only the libraries' own code contains. */
const MARKERS = { chart: 'recharts-wrapper', map: 'leaflet-pane' };

/** Which of the lazily loaded libraries are in the scripts that a host page has fetched so far. */
export async function loadedLibraries(page: Page): Promise<string[]> {
  const scripts = await page.evaluate(() => {
    const urls = performance.getEntriesByType('resource').flatMap(({ name }) => (name.endsWith('.js') ? name : []));
    return Promise.all([...new Set(urls)].map(async url => (await fetch(url)).text()));
  });
  if (scripts.length === 0) throw new Error('the page reports no scripts');
  return Object.entries(MARKERS).flatMap(([name, marker]) => (scripts.some(code => code.includes(marker)) ? name : []));
}
