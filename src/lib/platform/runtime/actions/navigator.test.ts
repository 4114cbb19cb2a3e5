import { afterEach, expect, test, vi } from 'vitest';
import { scriptedTransport } from '#test/fakes/scripted-transport.ts';
import { createRuntimeStore } from '../state/store.ts';
import { parseAssetRef, withDownloadName } from '../transport/asset-ref.ts';
import { createNavigator } from './navigator.ts';

afterEach(() => void vi.unstubAllGlobals());

function follow(to: string, hostNavigate?: (to: string) => void) {
  const storeApi = createRuntimeStore();
  const assign = vi.fn();
  vi.stubGlobal('location', { assign, href: 'https://host.example/?standalone=1#/app/a' });
  const transport = scriptedTransport({});
  createNavigator({ pages: ['home'], storeApi, transport, appId: 'a', assetVersionId: 'v', hostNavigate })(to);
  return { page: storeApi.getState().state.__page, address: assign.mock.calls[0]?.[0] };
}

test.each([
  ['home', { page: 'home' }],
  ['asset:a.pdf', { address: '/api/apps/a/asset/a.pdf?v=v' }],
  ['asset:a.pdf?filename=My%20A.pdf', { address: '/api/apps/a/asset/a.pdf?v=v&filename=My%20A.pdf' }],
  ['https://example.com/x', { address: 'https://example.com/x' }],
  ['/help', { address: '/help' }],
  ['/', {}],
  ['/?standalone=1#/app/another', {}],
  ['//host.example/index.html#/build/another', {}],
  ['javascript:alert(1)', {}],
  ['\tjavascript:alert(1)', {}],
  ['data:text/html,x', {}],
  ['asset:docs/a.pdf', {}],
  ['elsewhere', {}],
])('%j without hostNavigate', (to, expected) => {
  expect(follow(to)).toEqual({ page: undefined, address: undefined, ...expected });
});

test('hostNavigate gets exactly the targets outside the app', () => {
  const host = vi.fn();
  for (const to of ['home', 'asset:a.pdf', 'mailto:x@example.com', 'https://example.com']) follow(to, host);
  expect(host.mock.calls.flat()).toEqual(['mailto:x@example.com', 'https://example.com']);
});

test.each([
  ['asset: logo.png ', { name: 'logo.png' }],
  ['asset:a?filename=%20b%20c%20', { name: 'a', downloadAs: 'b c' }],
  ['asset:a?filename=', null],
  ['asset:a?filename=%E0%A4%A', null],
  ['asset:a?filename=b&x=1', null],
  ['asset:a?', null],
  ['asset:?filename=b', null],
  ['logo.png', null],
])('%j as a reference to an asset', (text, expected) => {
  expect(parseAssetRef(text)).toEqual(expected);
});

test('a download name is appended to the URL', () => {
  expect([withDownloadName('/a', 'b c'), withDownloadName('/a?v=1', 'b'), withDownloadName('/a', '')]).toEqual([
    '/a?filename=b%20c',
    '/a?v=1&filename=b',
    '/a',
  ]);
});
