import jsQR from 'jsqr';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

const root = () => stage.page.locator('.kivo-page');

test.each([
  [{ value: 50, max: 200, label: 'Done' }, 'Done25%', '50', 0.25],
  [{ value: '{{ 130.4 }}', max: 0 }, '100%', '130', 1],
  [{ value: '{{ state.missing }}' }, '0%', '0', 0],
  [{ value: 'soon' }, '', null, 1 / 3],
  [{}, '', null, 1 / 3],
])('progress with %j reads %j', async (props, header, valueNow, filled) => {
  await stage.showNodes([{ type: 'Progress', ...props }]);
  const bar = await stage.page.getByRole('progressbar').evaluate(track => ({
    valueNow: track.ariaValueNow,
    filled: (track.firstElementChild?.clientWidth ?? 0) / track.clientWidth,
  }));
  expect({ header: await root().textContent(), ...bar }).toEqual({ header, valueNow, filled: expect.closeTo(filled) });
});

test.each([
  ['ada king  lovelace', 'AL'],
  ['bob', 'BO'],
  ['𠮷田', '𠮷田'],
  ['  ', '?'],
])('an avatar whose picture fails shows %j as %j', async (fallback, initials) => {
  await stage.showNodes([{ type: 'Avatar', src: 'data:,broken', fallback }]);
  await expect.poll(() => root().textContent()).toBe(initials);
});

test('an avatar shows the next picture after one has failed', async () => {
  await stage.showNodes([{ type: 'Avatar', src: '{{ state.src }}', fallback: 'Bob' }], { src: 'data:,broken' });
  await root().getByText('BO').waitFor();
  await stage.setState('src', 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="1" height="1"/>');
  expect(await root().getByAltText('Bob').count()).toBe(1);
});

test('media prefer their asset, render nothing without a source, and only video mutes itself to autoplay', async () => {
  await stage.showNodes([
    ...['Image', 'Video', 'Audio', 'Embed'].map(type => ({ type, src: '{{ state.missing }}' })),
    { type: 'Image', src: 'data:,', asset: 'a.png' },
    { type: 'Video', asset: 'a.mp4', autoplay: true },
    { type: 'Audio', asset: 'a.mp3', autoplay: true },
  ]);
  const media = await root()
    .locator('> div > *')
    .evaluateAll(all => all.map(element => [element.getAttribute('src'), (element as HTMLMediaElement).muted]));
  expect(media).toEqual([
    ['/api/apps/app/asset/a.png', undefined],
    ['/api/apps/app/asset/a.mp4', true],
    ['/api/apps/app/asset/a.mp3', false],
  ]);
});

test('an embedded file of the app is offered for download', async () => {
  await stage.showNodes([
    { type: 'Embed', asset: 'menu.pdf' },
    { type: 'Embed', src: '/api/apps/app/file/f1', title: 'Invoice' },
    { type: 'Embed', src: '/other' },
  ]);
  const links = await root()
    .getByRole('link')
    .evaluateAll((all: HTMLAnchorElement[]) => all.map(each => [each.textContent, each.pathname]));
  expect(links).toEqual([
    ['menu.pdf', '/api/apps/app/asset/menu.pdf'],
    ['Invoice', '/api/apps/app/file/f1'],
  ]);
  expect(await root().locator('iframe').count()).toBe(0);
});

test("an embedded page runs, but can neither read nor navigate the app's page", async () => {
  const body = `<body><script>
    const attempt = action => { try { action(); return 'allowed' } catch { return 'refused' } };
    document.write(attempt(() => parent.document), ' ', attempt(() => { top.location = 'https://other.test/' }));
  </script>`;
  await stage.page.route('https://other.test/', route => route.fulfill({ contentType: 'text/html', body }));
  await stage.showNodes([{ type: 'Embed', src: 'https://other.test/', aspect: 'auto', height: 300 }]);
  const frame = stage.page.getByTitle('Embedded content');
  await frame.contentFrame().getByText('refused refused').waitFor();
  expect((await frame.boundingBox())?.height).toBe(300);
});

test.each([
  [{ background: 'mesh' }, ['kivo-hero-mesh', 'kivo-hero-drift']],
  [{ background: 'image', image: 'sky.png' }, ['kivo-hero-drift']],
  [{ background: 'image', image: '{{ state.missing }}' }, []],
])('a drifting hero with %j has the layers %j', async (props, layers) => {
  await stage.showNodes([{ type: 'Hero', title: 'Hi', motion: 'drift', children: [], ...props }]);
  const found = root().locator('.kivo-hero > [class^=kivo-]');
  expect(await found.evaluateAll(all => all.map(layer => layer.classList[0]))).toEqual(layers);
});

async function scanCode(): Promise<{ text: string | undefined; version: number | undefined }> {
  await root().locator('figure svg').waitFor();
  const picture = sharp(await root().locator('figure').screenshot());
  const { data, info } = await picture.ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const code = jsQR.default(new Uint8ClampedArray(data), info.width, info.height);
  return { text: code?.data, version: code?.version };
}

test.each([
  // 17 bytes are the most that version 1 holds, and only at level L.
  ['seventeen letters', 'seventeen letters', 1],
  ['こんにちは', 'こんにちは', 1],
  ['asset:a/b', 'asset:a/b', 1],
  [
    'asset:menu.pdf?filename=Our%20menu.pdf',
    'https://service.test/api/apps/app/asset/menu.pdf?filename=Our%20menu.pdf',
    4,
  ],
])('the QR code of %j scans as %j', async (value, text, version) => {
  await stage.setServiceUrl('https://service.test/');
  await stage.showNodes([{ type: 'QRCode', value }]);
  expect(await scanCode()).toEqual({ text, version });
});

test.each([
  ['7', 7089],
  ['A', 4296],
  ['é', 1476],
])('a QR code holds %j %d times, and is empty beyond that', async (character, capacity) => {
  await stage.showNodes([{ type: 'QRCode', value: '{{ state.text }}', caption: 'Scan' }], {
    text: character.repeat(capacity),
  });
  await root().locator('svg').waitFor();
  await stage.setState('text', character.repeat(capacity + 1));
  expect([await root().locator('svg').count(), await root().textContent()]).toEqual([0, 'Scan']);
});
