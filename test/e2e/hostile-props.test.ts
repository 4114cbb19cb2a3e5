// A page holds the bridge to the host, so no prop that becomes a URL, HTML or CSS may run script or leave the app.
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { SessionSummary } from '#rarezaz/shared/installed-app.ts';
import { CloudService } from '#test/fakes/cloud-service.ts';
import { RunningHost } from '../support/host/running-host.ts';

declare const window: Window & { ran?: true; scriptAttempts: string[] };

const SCRIPT = 'top.ran=true';
const MARKUP = `"'><img data-injected src=x onerror="${SCRIPT}"><script data-injected>${SCRIPT}</script>`;

const ATTACKS = {
  'javascript:': `javascript:${SCRIPT}`,
  'disguised javascript:': ` \tJava\nScript://%0a${SCRIPT}`,
  'data:text/html': `data:text/html,<script>${SCRIPT}</script>`,
  'about:blank': 'about:blank',
  "the host's origin": 'https://kivo-rarezaz/index.html#/build/other',
  "the host's origin as a path": '/#/build/other',
  "a route of the host's": '#/build/other',
  markup: MARKUP,
  'half an emoji': '🎂'.charAt(0),
  'url(…)': `url(javascript:${SCRIPT}); background: url("data:image/svg+xml,<svg onload='${SCRIPT}'/>")`,
};

/** Every component that has such a prop, with `text` in all of them. */
function nodesWith(text: string): ComponentNode[] {
  const links = [{ label: 'follow', to: text }];
  const size = { width: text, height: text };
  const place = { lat: 1, lng: 1, label: text, description: text, color: text };
  const json = (data: unknown) => JSON.stringify(data, null, 1);
  return [
    { type: 'Navbar', logo: text, links, sticky: false, children: [] },
    { type: 'Column', children: [{ type: 'SideNav', logo: text, links, children: [] }] },
    { type: 'Footer', links },
    { type: 'Breadcrumb', items: [...links, { label: text }] },
    { type: 'Link', label: 'follow', to: text },
    { type: 'Link', label: 'follow', to: text, external: true },
    { type: 'Hero', title: text, background: 'image', image: text, children: [] },
    { type: 'Image', src: text, alt: text, ...size },
    { type: 'Image', asset: text },
    { type: 'Avatar', src: text, fallback: text },
    { type: 'Video', src: text, poster: text, ...size },
    { type: 'Audio', src: text },
    { type: 'Embed', src: text, aspect: 'auto', height: text },
    { type: 'Embed', asset: text },
    { type: 'Skeleton', ...size },
    { type: 'QRCode', value: text },
    { type: 'FileUpload', accept: text },
    { type: 'DropZone', accept: text, label: text },
    { type: 'SourceList', source: '{{ state.rows }}', labelField: 'x', iconField: 'x', groupField: 'x', bindTo: 'row' },
    { type: 'Table', source: '{{ state.rows }}' },
    { type: 'Chart', variant: 'bar', source: '{{ state.rows }}', xLabel: text, yLabel: text },
    { type: 'Matrix', source: '{{ range(2) }}', colorMode: 'categorical', colors: { 0: text } },
    { type: 'Matrix', source: '{{ range(2) }}', colorMode: 'scale', scale: { min: 0, max: 1, from: text, to: text } },
    { type: 'Canvas', source: '{{ state.shapes }}', background: text, height: 20 },
    { type: 'Map', tiles: text, markers: json([place]), regions: json([{ ...place, center: place, radius: 9000 }]) },
  ];
}

const stateWith = (text: string) => ({
  rows: [{ x: text, [text]: 1, other: 2 }],
  shapes: [
    { kind: 'image', href: text, w: 9, h: 9 },
    { kind: 'path', d: text, fill: text, stroke: text },
    { kind: 'text', text },
    { kind: 'script', href: text, text },
  ],
});

let service: CloudService;
let host: RunningHost;
beforeAll(async () => {
  service = await CloudService.start();
  host = new RunningHost({ KIVO_CLOUD_URL: service.url });
  await host.start();
});
afterAll(async () => {
  await host.remove();
  await service.close();
});

test.each(Object.entries(ATTACKS))('%s runs nothing, reaches no bridge and keeps the route', async (name, text) => {
  const enter = { type: 'Button', label: `Try ${name}`, onClick: [{ type: 'navigate', to: 'attack' }] };
  const app = await host.openApp({
    version: '0.1',
    meta: { id: 'hostile', name: 'Hostile', target: 'rarezaz', theme: { preset: 'custom', tokens: { primary: text } } },
    session: { initialState: stateWith(text) },
    pages: { start: { type: 'Page', children: [enter] }, attack: { type: 'Page', children: nodesWith(text) } },
  });
  // The window stays open for all documents. Each gets a new page and a new session.
  await app.evaluate(async () => {
    const session = (await window.kivoRarezaz?.invoke('sessions.create', { appId: 'hostile' })) as SessionSummary;
    location.hash = `/app/hostile/s/${session.id}`;
  });
  await app.reload();
  await app.getByRole('main').waitFor();
  // The content security policy is the second line of defence. Here it must have nothing to block.
  await app.evaluate(() => {
    window.scriptAttempts = [];
    document.addEventListener('securitypolicyviolation', ({ effectiveDirective, blockedURI }) => {
      if (/^(script|frame)-src/.test(effectiveDirective)) window.scriptAttempts.push(blockedURI);
    });
  });
  const route = app.url();
  await app.getByRole('button', { name: `Try ${name}` }).click();

  await app.locator('.leaflet-marker-icon').click();
  await app.locator('.leaflet-popup').waitFor();
  await app.locator('.recharts-legend-item').first().waitFor();
  const links = await app.getByRole('link', { name: 'follow' }).all();
  expect(links).toHaveLength(6);
  for (const link of links) await link.click();

  // Any window that a link opened is closed again by the host.
  await expect.poll(() => app.context().pages()).toHaveLength(2);
  const outcome = await app.evaluate(() => ({
    ran: window.ran,
    scriptAttempts: window.scriptAttempts,
    injected: document.querySelectorAll('[data-injected], svg script').length,
    framesWithBridge: [...document.querySelectorAll('iframe')].filter(frame => frame.contentDocument !== null).length,
    route: location.href,
  }));
  expect(outcome).toEqual({ ran: undefined, scriptAttempts: [], injected: 0, framesWithBridge: 0, route });
});
