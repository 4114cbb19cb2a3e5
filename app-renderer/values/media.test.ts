import { expect, test } from 'vitest';
import { scriptedTransport } from '#test/fakes/scripted-transport.ts';
import { generatedCover, resolveCardImageRef } from '../components/layout/card-image.tsx';
import { assetSrc } from './media.ts';

const FILE = '0F8FAD5B-d9cb-469f-a165-70867728950e';

test.each([
  ['', {}],
  [' undefined ', {}],
  ['null', {}],
  [` ${FILE} `, { src: `/api/apps/my%20app/file/${FILE}` }],
  ['https://x.test/a.png', { src: 'https://x.test/a.png' }],
  ['/a.png', { src: '/a.png' }],
  ['data:image/png;base64,AA', { src: 'data:image/png;base64,AA' }],
  ['logo.png', { asset: 'logo.png' }],
])('the cover "%s"', (reference, expected) => {
  expect(resolveCardImageRef(reference, 'my app')).toEqual(expected);
});

test('uploaded files are resolved through transport.fileUrl where it exists', () => {
  const fileUrl = ({ appId, fileId }: { appId: string; fileId: string }) => `host:${appId}/${fileId}`;
  const host = { appId: 'my app', assetVersionId: 'v1', cdnAssetUrls: undefined };
  const desktop = { ...host, transport: scriptedTransport({ fileUrl }) };
  const web = { ...host, transport: scriptedTransport({}) };
  const src = `/api/apps/my%20app/file/${FILE}`;
  expect(assetSrc(desktop, { src })).toBe(`host:my app/${FILE}`);
  expect(assetSrc(web, { src })).toBe(src);
  for (const other of [`${src}/x`, '/api/apps/%E0%A4%A/file/x', 'https://x.test/', undefined]) {
    expect(assetSrc(desktop, { src: other })).toBe(other);
  }
  expect(assetSrc(desktop, { asset: 'a b.png', src })).toBe('/api/apps/my%20app/asset/a%20b.png?v=v1');
  expect(assetSrc(web, { asset: '🎂'.charAt(0) })).toBe('/api/apps/my%20app/asset/%EF%BF%BD?v=v1');
});

test('a generated cover depends only on the title', () => {
  const cover = (title: string) => {
    const { background, initial, aspectRatio } = generatedCover(title);
    return [background.match(/at (.+?),/)?.[1], background.match(/\d+deg/)?.[0], aspectRatio, initial];
  };
  expect(cover('abc')).toEqual(['47% 18%', '251deg', '1 / 1', 'A']);
  expect(cover('')).toEqual(['16% 54%', '30deg', '4 / 3', '·']);
  expect(cover('  abc')).not.toEqual(cover('abc'));
  expect(cover(' 𝒳y').at(-1)).toBe('𝒳');
});
