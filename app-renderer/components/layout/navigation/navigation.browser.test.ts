import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { setState } from '#test/documents/actions.ts';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage();
});
afterAll(() => stage.close());

const GUEST = { kind: 'guest', id: null, name: null, avatar: null, isOwner: false, roles: [] } as const;

/** Shows the same nodes on three pages, of which the viewer may not open "admin". */
async function showSite(...children: ComponentNode[]): Promise<void> {
  const page = { type: 'Page' as const, children: [...children, { type: 'Section', anchor: 'prices', children: [] }] };
  await stage.show(
    { access: { roles: [], pages: { admin: 'owner' } }, pages: { home: page, about: page, admin: page } },
    { viewer: GUEST },
  );
}

const link = (name: string) => stage.page.getByRole('link', { name, exact: true });
const linksTo = (...targets: string[]) => targets.map(to => ({ label: to, to }));

/** Clicks a link and returns its effect. */
async function follow(name: string): Promise<string> {
  if ((await link(name).count()) === 0) return 'hidden';
  if ((await link(name).getAttribute('target')) === '_blank')
    return `new window, ${await link(name).getAttribute('rel')}`;
  const before = (await stage.received()).targets.length;
  await link(name).click();
  if ((await stage.received()).targets.length > before) return 'host';
  return (await stage.state()).__page === name ? 'page' : 'stays';
}

const TARGETS = ['admin', 'HTTPS://x.test/', 'mailto:a@x.test', '#prices', '#gone', 'about'];
const NEW_WINDOW = 'new window, noopener noreferrer';
const USUAL = ['hidden', NEW_WINDOW, NEW_WINDOW, 'stays', 'host', 'page'];

test.each([
  ['Link', linksTo(...TARGETS).map(props => ({ type: 'Link', ...props })), USUAL],
  ['Navbar', [{ type: 'Navbar', links: linksTo(...TARGETS), children: [] }], USUAL],
  ['SideNav', [{ type: 'SideNav', links: linksTo(...TARGETS), children: [] }], USUAL],
  ['Footer', [{ type: 'Footer', links: linksTo(...TARGETS) }], USUAL],
  [
    'Breadcrumb',
    [{ type: 'Breadcrumb', items: linksTo(...TARGETS, 'last') }],
    ['hidden', NEW_WINDOW, 'host', 'stays', 'host', 'page'],
  ],
])('%s follows each kind of target, and never changes the address', async (type, nodes, expected) => {
  await showSite(...nodes);
  const outcomes = [];
  for (const target of TARGETS) outcomes.push(await follow(target));
  expect(outcomes).toEqual(expected);
  expect(await stage.page.getByText('admin').count()).toBe(type === 'Breadcrumb' ? 1 : 0);
  expect(await link('last').count()).toBe(0);
  expect(new URL(stage.page.url()).hash).toBe('');
});

test('with reduced motion a link jumps to its anchor', async () => {
  const { page } = stage;
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const lines = Array.from({ length: 100 }, () => ({ type: 'Text', content: 'Line' }));
  await showSite({ type: 'Link', label: 'Prices', to: '#prices' }, ...lines);
  await link('Prices').press('Enter');
  expect(await page.locator('#prices').evaluate(section => section.getBoundingClientRect().y < innerHeight)).toBe(true);
});

test('a link in a narrow menu and a button scroll to their section, below the bar', async () => {
  const { page } = stage;
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.setViewportSize({ width: 480, height: 720 });
  const lines = Array.from({ length: 60 }, () => ({ type: 'Text', content: 'Line' }));
  const children = [
    { type: 'Navbar', links: linksTo('home', '#prices'), children: [] },
    { type: 'Button', label: 'See prices', onClick: [{ type: 'navigate', to: '#prices' }] },
    ...lines,
    { type: 'Section', anchor: 'prices', children: lines },
  ];
  const scrollWith = async (name: string) => {
    await stage.showNodes(children);
    if (name === '#prices') await page.getByRole('button', { name: 'Menu' }).click();
    await page.getByText(name, { exact: true }).click();
    return page.locator('#prices').evaluate(section => section.getBoundingClientRect().y);
  };
  expect([await scrollWith('#prices'), await scrollWith('See prices')]).toEqual([64, 64]);
  await page.setViewportSize({ width: 1280, height: 720 });
  await page.emulateMedia({ reducedMotion: null });
});

test.each(['Navbar', 'SideNav'])(
  'a narrow %s collapses its links, and navigation moves the focus to the page',
  async type => {
    const { page } = stage;
    await page.setViewportSize({ width: 480, height: 720 });
    await showSite({ type, links: linksTo('home', 'about', '#prices'), children: [] });
    const menu = page.getByRole('button', { name: 'Menu' });
    expect(await page.getByRole('link').count()).toBe(0);
    await menu.click();
    await link('#prices').click();
    expect(await page.getByRole('link').count()).toBe(0);
    await menu.click();
    await link('about').press('Enter');
    await page.locator('main:focus').waitFor();

    await page.setViewportSize({ width: 1280, height: 720 });
    expect(await menu.count()).toBe(0);
    expect(await page.locator('[aria-current=page]:visible').allTextContents()).toEqual(['about']);
    // Chromium would show the host's internal origin in a bubble whenever the pointer is on such a link.
    expect(await page.locator('nav a[href]').count()).toBe(0);
  },
);

test.each([
  [1, 7, '‹1234567›'],
  [1, 10, '‹12…10›'],
  [3, 10, '‹1234…10›'],
  ['5.9', '{{ 5 + 5 }}', '‹1…456…10›'],
  [12, 10, '‹1…10›'],
  ['first', '{{ state.missing }}', '‹1›'],
])('pagination at page %j of %j shows %s', async (at, totalPages, shown) => {
  await stage.showNodes([{ type: 'Pagination', bindTo: 'at', totalPages }], { at });
  expect(await stage.page.getByRole('navigation', { name: 'Pagination' }).textContent()).toBe(shown);
});

test('pagination clamps to the last page, and does nothing for the current one', async () => {
  const onChange = setState('log', '{{ state.log }} {{ this.value }}={{ state.at }}');
  await stage.showNodes([{ type: 'Pagination', bindTo: 'at', totalPages: 10, onChange }], { at: 12 });
  for (const name of ['Previous page', '10', '9', 'Next page'])
    await stage.page.getByRole('button', { name, exact: true }).click();
  expect(await stage.state()).toEqual({ at: 10, log: ' 10=10 9=9 10=10' });
});

test.each([
  { type: 'Grid', columns: 1 },
  { type: 'Grid', columns: 4 },
  { type: 'Row', fit: 'content', justify: 'center' },
])('repeated clicks at one place go through all pages in %o', async layout => {
  const pagination = { type: 'Pagination', bindTo: 'at', totalPages: 10 };
  await stage.showNodes([{ ...layout, children: [pagination] }], { at: 1 });
  const next = await stage.page.getByRole('button', { name: 'Next page' }).boundingBox();
  for (let at = 2; at <= 10; at++) {
    await stage.page.mouse.click((next?.x ?? 0) + 18, (next?.y ?? 0) + 18);
    await expect.poll(stage.state).toEqual({ at });
  }
});

test('the language switcher applies at once, holds for later sessions, and hides when the language is fixed', async () => {
  const app = (mode: 'auto' | 'fixed'): Partial<AppSpec> => ({
    meta: { id: 'app', name: 'App', i18n: { mode, defaultLocale: 'en', supportedLocales: ['en', 'de'] } },
    pages: {
      home: {
        type: 'Page',
        children: [
          { type: 'LanguageSwitcher', variant: 'buttons' },
          { type: 'Text', content: { en: 'Hello', de: 'Hallo' } },
        ],
      },
    },
  });
  const shown = () => stage.page.getByRole('main').textContent();
  await stage.show(app('auto'));
  await stage.page.getByRole('button', { name: 'Deutsch' }).click();
  expect(await shown()).toBe('EnglishDeutschHallo');
  await stage.show(app('auto'));
  expect(await stage.page.getByRole('button', { pressed: true }).textContent()).toBe('Deutsch');
  await stage.show(app('fixed'));
  expect(await shown()).toBe('Hello');
});

test("the components' own texts and runtime.locale follow the chosen language", async () => {
  const children: ComponentNode[] = [
    { type: 'LanguageSwitcher' },
    { type: 'List', source: '{{ [] }}', children: [] },
    { type: 'Text', content: '{{ runtime.locale }}' },
  ];
  const i18n = { mode: 'auto' as const, defaultLocale: 'en', supportedLocales: ['en', 'ja'] };
  await stage.show({ meta: { id: 'app', name: 'App', i18n }, pages: { home: { type: 'Page', children } } });
  await stage.page.getByText('No items').waitFor();
  await stage.page.getByLabel('Language').selectOption('ja');
  await stage.page.getByText('項目がありません').waitFor();
  await stage.page.getByText('ja', { exact: true }).waitFor();
});
