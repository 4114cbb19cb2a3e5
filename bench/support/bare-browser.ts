/*
 * Serves a small page from a temporary local HTTP server, starts a browser on it and lets the page
 * post the time of its first paint back to that server. The post settles the promise that the
 * function awaits, after which the browser is killed and the server closed.
 */
import { spawn } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

const browser = process.env.KIVO_BROWSER ?? 'chromium';

/**
 * `timeOrigin + startTime` is epoch milliseconds, so it can be compared with this process's
 * `Date.now()`. `buffered` also delivers a paint from before the observer existed.
 */
const staticPage = `<!doctype html><title>Static</title><p>Some text</p><script>
  new PerformanceObserver(list => {
    const [entry] = list.getEntriesByName('first-contentful-paint');
    if (entry) fetch('/painted', { method: 'POST', body: performance.timeOrigin + entry.startTime });
  }).observe({ type: 'paint', buffered: true });
</script>`;

/** Milliseconds from the start of the browser alone to the first paint of a static page in an app window. */
export async function firstPaintOfBareBrowser(folder: string, env: NodeJS.ProcessEnv): Promise<number> {
  const { promise: painted, resolve } = Promise.withResolvers<number>();
  const server = createServer(async (request, response) => {
    if (request.url === '/painted') resolve(Number(await text(request)));
    response.setHeader('content-type', 'text/html').end(staticPage);
  }).listen(0, '127.0.0.1');
  await new Promise(listening => server.once('listening', listening));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const args = [`--app=${address}`, `--user-data-dir=${folder}`, '--no-first-run'];
  // Chromium doesn't start as root with its sandbox on. Windows has no `getuid`.
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  const start = Date.now();
  const shown = spawn(browser, args, { env, stdio: 'ignore', detached: true });
  const took = (await painted) - start;
  const gone = new Promise(closed => shown.once('close', closed));
  // `detached` made the browser the leader of a process group, and the negative id kills that
  // whole group, child processes included.
  process.kill(-(shown.pid as number), 'SIGKILL');
  await gone;
  server.closeAllConnections();
  server.close();
  return took;
}
