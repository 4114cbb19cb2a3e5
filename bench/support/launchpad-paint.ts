/**
 * Runs in the page, and resolves with the epoch milliseconds at which the launchpad was painted. The first contentful
 * paint would be that of the menu bar, before the launchpad has rendered.
 */
export function timeOfLaunchpadPaint(): Promise<number> {
  return new Promise(resolve => {
    const observer = new PerformanceObserver(list => {
      const entries = list.getEntries() as LargestContentfulPaint[];
      const paint = entries.find(({ element }) => element?.closest('#root'));
      if (paint) resolve(performance.timeOrigin + paint.startTime);
    });
    observer.observe({ type: 'largest-contentful-paint', buffered: true });
  });
}
