/*
 * Renders sample documents in a real browser page and checks the native look through computed
 * styles, element boxes and screenshot pixels. One stage is opened before the tests and shared by
 * them, so a page-level change outlives the test that makes it unless it is undone there. A
 * typical test shows a document, may drive it with mouse or keyboard, and then compares numbers
 * read by boxOf or stage.computed. Sharp is used where a computed style can't tell what is really
 * painted, such as a clipped outline or the contrast of a label.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import { DESKTOP_CONTENT, desktopSample } from '#test/documents/style-samples.ts';
import { openStyleStage, type StyleStage } from '#test/support/pages/style-stage.ts';

let stage: StyleStage;
beforeAll(async () => {
  stage = await openStyleStage();
});
afterAll(() => stage.close());

/**
 * The meta argument is spread last and shallowly, so a theme given there replaces the native
 * preset as a whole, while meta without a theme keeps it. The state argument is what opens things
 * such as the sheet.
 */
const show = (content: keyof typeof DESKTOP_CONTENT, meta?: Partial<AppMeta>, state?: object) =>
  stage.showSample(
    { target: 'rarezaz', theme: { preset: 'rarezaz-native' }, ...meta },
    desktopSample(DESKTOP_CONTENT[content]),
    state,
  );

/**
 * Measures the first match only, so a selector may match several elements. The toJSON call turns
 * the DOMRect into a plain object; its values are getters, which would be lost on the way from the
 * page to the test.
 */
const boxOf = (selector: string) =>
  stage.page
    .locator(selector)
    .first()
    .evaluate(element => element.getBoundingClientRect().toJSON() as DOMRect);

test('only the Builder’s mock window makes room for window controls, and the sidebar is opaque', async () => {
  await show('editor', { rarezaz: { window: { titleBar: 'inset', vibrancy: 'sidebar' } } });
  // With the window attribute alone, the source group still starts at 10 px. The larger gap must
  // depend on the preview frame attribute set further down.
  await stage.page.locator('html').evaluate(html => html.setAttribute('data-kivo-window', 'app'));
  expect(await stage.computed('[data-kivo-side-panel=left]', 'background-color')).toEqual(['rgb(237, 237, 237)']);
  expect((await boxOf('.kivo-source-group')).top).toBe(10);

  const root = stage.page.locator('#root');
  // The same document is measured again, now framed as a mock window: the source group moves from
  // 10 down to 52 px.
  await root.evaluate(root => root.setAttribute('data-kivo-preview-frame', 'inset'));
  const { top } = await boxOf('.kivo-source-group');
  // With the sidebar gone, the toolbar title is what could collide with the window controls, so it
  // has to start beyond 72 px.
  await stage.page.getByRole('button', { name: 'Hide sidebar' }).click();
  const { left } = await boxOf('.kivo-toolbar-title');
  // Removed before the two expectations, so that a failing one doesn't leave the attribute on the
  // shared page.
  await root.evaluate(root => root.removeAttribute('data-kivo-preview-frame'));
  expect(top).toBe(52);
  expect(left).toBeGreaterThan(72);
});

test.each([
  ['editor', 'main textarea'],
  ['richText', '.kivo-rich-text-frame'],
  ['chat', '.kivo-chat'],
  ['map', '.kivo-map'],
] as const)('a flush %s fills the content area', async (content, selector) => {
  // The whole rectangles are compared, so a padding, a margin or a short height between main and
  // its content fails the test.
  await show(content);
  expect(await boxOf(selector)).toEqual(await boxOf('main'));
});

test('a split pane pads its panes, and a text area fills the rest of its pane', async () => {
  await show('split');
  // The left gap is the pane's padding. The bottom gap of 16 also proves the stretching, because a
  // text area at its natural height would end further up.
  const [pane, area] = [await boxOf('.kivo-pane'), await boxOf('.kivo-pane textarea')];
  expect([area.left - pane.left, pane.bottom - area.bottom]).toEqual([20, 16]);
});

test('a flush table has no border, and stripes the rows that are neither toned nor active', async () => {
  await show('table');
  expect(await stage.computed('.kivo-table', 'border-width')).toEqual(['0px']);
  // Clicking makes the second row active. The next line relies on the row order: first plain,
  // second active, third toned, fourth striped.
  await stage.page.getByText('Wheel throwing').click();
  const [plain, active, toned, striped] = await stage.computed('tbody tr', 'background-color');
  expect([plain, active, striped]).toEqual(['rgba(0, 0, 0, 0)', 'rgb(0, 123, 255)', 'rgba(0, 0, 0, 0.027)']);
  expect(toned).not.toBe(plain);
});

test('a modal is a sheet under the toolbar, with labels beside their fields and the primary button last', async () => {
  await show('editor', {}, { sheet: 'md' });
  const sheet = stage.page.locator('.kivo-modal');
  // The sheet slides in, so its box is only stable once its animations have finished. If none is
  // running any more, the list is empty and the wait ends at once.
  await sheet.evaluate(panel => Promise.all(panel.getAnimations().map(({ finished }) => finished)));
  expect(await stage.computed('.kivo-modal', 'animation-name')).toEqual(['kivo-sheet-in']);
  expect(await boxOf('.kivo-modal')).toMatchObject({ top: 58, width: 480 });

  const [label, field] = [await boxOf('.kivo-modal .kivo-label'), await boxOf('.kivo-modal .kivo-input')];
  // Text widths are fractional, so the gap is compared to two decimals instead of exactly.
  expect(field.left - label.right).toBeCloseTo(10);
  expect((await boxOf('.kivo-modal .kivo-chips')).left).toBe(field.left);

  const [save, cancel] = [
    await boxOf('.kivo-modal .kivo-button--primary'),
    await boxOf('.kivo-modal .kivo-button--secondary'),
  ];
  // Save stands 10 px to the right of Cancel and ends flush with the right edge of the field
  // above.
  expect([save.left - cancel.right, save.right, save.width]).toEqual([10, field.right, 72]);
  expect(await sheet.getByRole('button', { name: 'Close' }).count()).toBe(0);
});

test('a date field in a modal has its whole outline', async () => {
  const fields = [{ type: 'TextInput' }, { type: 'DatePicker' }];
  await stage.showSample({ target: 'rarezaz' }, [{ type: 'Modal', open: 'true', title: 'Trip', children: fields }]);
  await stage.page
    .locator('.kivo-modal')
    .evaluate(panel => Promise.all(panel.getAnimations().map(({ finished }) => finished)));
  const { left, top, height } = await boxOf('input[type=date]');
  // Cuts a strip one pixel wide out of the field, 50 px from its left edge, reaching 2 px beyond
  // it at both ends. A field of height 22 at top 100 gives rows 98 to 123, which is 26 pixels.
  const clip = { x: left + 50, y: Math.floor(top) - 2, width: 1, height: height + 4 };
  const picture = sharp(await stage.page.screenshot({ clip })).greyscale();
  // The strip is read from top to bottom, one grey value per pixel. In the example, row 98 is the
  // background and row 99 the outline, which lies just outside the box. The last two values must
  // mirror them: outline in row 122, background in row 123. A clipped outline would break that
  // symmetry.
  const [above = 0, upperEdge, ...rest] = await picture.raw().toBuffer();
  expect(upperEdge).toBeLessThan(above);
  expect(rest.slice(-2)).toEqual([upperEdge, above]);
});

test('the native look overrides a design language, and keeps the colours of another theme', async () => {
  // This theme replaces the native preset entirely. The button's height and missing border still
  // come from the native look, while its background comes from the other theme.
  await show('padded', { theme: { preset: 'midnight', design: 'poster' } });
  const button = 'main .kivo-button--secondary';
  expect((await boxOf(button)).height).toBe(22);
  expect(await stage.computed(button, 'border-width')).toEqual(['0px', '0px']);
  expect((await stage.computed(button, 'background-color'))[0]).toBe('rgb(19, 22, 32)');
});

test('the language switcher looks like any other select', async () => {
  const i18n = { mode: 'auto' as const, defaultLocale: 'en', supportedLocales: ['en', 'ja'] };
  await stage.showSample({ target: 'rarezaz', i18n }, [{ type: 'LanguageSwitcher' }, { type: 'Select' }]);
  // Both elements match the select selector and are compared with each other, so the test holds no
  // fixed values and survives a restyling of selects.
  for (const property of ['height', 'background', 'box-shadow']) {
    const [switcher, select] = await stage.computed('select', property);
    expect(switcher).toBe(select);
  }
});

test('a select has the same width whatever is chosen, and its list fits into the window', async () => {
  // The options cover a very short label, a longer one, one of 500 characters that is wider than
  // the window, and fifty more that make the list tall.
  const options = ['S', 'Somewhat longer than that', 'long '.repeat(100), ...Array.from({ length: 50 }, String)];
  await stage.showSample({ target: 'rarezaz' }, [
    { type: 'Select', options: options.slice(0, 2), bindTo: 'size' },
    { type: 'Select', options },
  ]);
  // The width is taken with the initial choice and must not change when the longer label is
  // chosen.
  const { width } = await boxOf('select');
  await stage.page.locator('select').first().selectOption('Somewhat longer than that');
  expect((await boxOf('select')).width).toBe(width);

  await stage.page.locator('select').last().click();
  // The focused option stands for the open list: its left and right edges must lie within the
  // window despite the 500-character label.
  const { left, right } = await boxOf('option:focus');
  expect([left >= 0, right <= (await stage.page.evaluate(() => innerWidth))]).toEqual([true, true]);

  const size = stage.page.viewportSize() ?? expect.fail();
  // In a window only 250 px high, End focuses the last option, which must be scrolled into view
  // rather than lie below the edge.
  await stage.page.setViewportSize({ ...size, height: 250 });
  await stage.page.keyboard.press('End');
  expect((await boxOf('option:focus')).bottom).toBeLessThan(250);
  // Closes the list and restores the size, because later tests use the same page.
  await stage.page.keyboard.press('Escape');
  await stage.page.setViewportSize(size);
});

test('in forced colours, fields and buttons keep an edge, and the selected row stands out legibly', async () => {
  await stage.page.emulateMedia({ forcedColors: 'active' });
  await show('padded');
  const controls = '.app-theme-scope :is(input, select, textarea, .kivo-button, .kivo-chip)';
  // Putting the widths into a set demands that all controls share the one value 1px, however many
  // there are.
  expect(new Set(await stage.computed(controls, 'border-width'))).toEqual(new Set(['1px']));
  // Exactly two backgrounds may occur among the rows: one for the selected row and one for the
  // others.
  expect(new Set(await stage.computed('.kivo-source-row', 'background-color')).size).toBe(2);
  const label = await stage.page.getByRole('option', { selected: true }).locator('.truncate').screenshot();
  // The label's darkest pixel must be pure black and its lightest pure white, so text and
  // background have full contrast whichever of them is the dark one.
  const [shade] = (await sharp(label).greyscale().stats()).channels;
  expect([shade?.min, shade?.max]).toEqual([0, 255]);
  // Lifts the emulation, or the following tests would measure forced colours too.
  await stage.page.emulateMedia({ forcedColors: null });
});

test('a progress bar stays inside the status bar', async () => {
  const progress = { type: 'Progress', label: 'Copying files', value: 40 };
  await stage.showSample({ target: 'rarezaz' }, [{ type: 'StatusBar', children: [progress] }]);
  const [strip, bar] = [await boxOf('[data-kivo-status-bar]'), await boxOf('[role=progressbar]')];
  expect(bar.bottom).toBeLessThan(strip.bottom - 4);
  expect(bar.width).toBeGreaterThan(50);
});

test('what has no natural size is still usable in a row that fits its content', async () => {
  const field = { type: 'TextInput', bindTo: 'x' };
  const children = [
    { type: 'Audio', src: 'https://media.test/a.mp3' },
    { type: 'Skeleton' },
    { type: 'Progress' },
    { type: 'Map' },
    { type: 'Chart', variant: 'line', source: '{{ [{ x: 1, y: 2 }] }}' },
    { type: 'Textarea', bindTo: 'x' },
    { type: 'Select', bindTo: 'x', options: ['a'] },
    { type: 'SplitPane', direction: 'vertical', children: [field, field] },
  ];
  await stage.showSample({ target: 'rarezaz' }, [{ type: 'Row', fit: 'content', children }]);
  // The chart's drawing surface is awaited first, since its wrapper is among the elements measured
  // below.
  await stage.page.locator('.recharts-surface').first().waitFor();
  const selectors = ['audio', '.animate-pulse', '[role=progressbar]', '.kivo-map', '.recharts-wrapper', 'textarea'];
  for (const selector of [...selectors, 'select', '[data-kivo-split-pane]']) {
    const { width, height } = await boxOf(selector);
    // The selector is part of the compared values, so a failure names the element that is too
    // small.
    expect([selector, width >= 120, height > 0]).toEqual([selector, true, true]);
  }
  // The focus ring is 3.5 px wide, and the pane clips what leaves it.
  const [pane, input] = [await boxOf('.kivo-pane'), await boxOf('.kivo-pane input')];
  expect(input.left - pane.left).toBeGreaterThanOrEqual(3.5);
});

test('four columns beside a sidebar and an inspector break neither words nor numbers', async () => {
  // The description is one word and the value one number, so a second line could only come from a
  // break inside them.
  const card = { type: 'Card', description: 'photographs', children: [] };
  const stat = { type: 'Stat', label: 'Sum', value: '1,234,567' };
  const list = { type: 'List', source: '{{ [1] }}', columns: 4, gap: 'sm', children: [card, stat] };
  await stage.page.setViewportSize({ width: 920, height: 720 });
  await stage.showSample({ target: 'rarezaz' }, desktopSample([list]));
  const lineCounts = await stage.page.locator('.kivo-card-desc, .kivo-stat-value').evaluateAll(all =>
    all.map(element => {
      // A range over the text yields a rectangle per line, whereas a block element itself has one
      // rectangle however many lines it holds.
      const range = new Range();
      range.selectNodeContents(element);
      return range.getClientRects().length;
    }),
  );
  expect(lineCounts).toEqual([1, 1]);
});

test('a default badge and a band stand out from the page', async () => {
  await stage.showSample({ target: 'rarezaz', theme: { preset: 'rarezaz-native' } }, [
    { type: 'Badge', label: 'Open' },
    { type: 'Section', variant: 'band', children: [] },
  ]);
  // Matches come in document order, not in the order of the selectors: the page scope encloses the
  // other two and so is first.
  const [page, badge, band] = await stage.computed(
    '.app-theme-scope, .kivo-badge, .kivo-section--band',
    'background-color',
  );
  expect(badge).not.toBe(page);
  expect(band).toBe(badge);
});

test('a FileUpload has a button like any other', async () => {
  await stage.showSample({ target: 'rarezaz', theme: { preset: 'rarezaz-native' } }, [
    { type: 'FileUpload' },
    { type: 'Button', label: 'Other', variant: 'secondary' },
  ]);
  for (const property of ['height', 'background', 'box-shadow']) {
    // The upload's button comes first in the document, and the ordinary secondary button it must
    // resemble comes second.
    const [choose, other] = await stage.computed('main button, .kivo-page button', property);
    expect(choose).toBe(other);
  }
});
