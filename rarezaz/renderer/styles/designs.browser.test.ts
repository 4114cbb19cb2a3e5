/*
 * Checks the design languages against real renderings on one shared stage. Most tests show a
 * sample with a theme, then compare computed styles with exact values. The first test works the
 * other way round: it collects the hooks named in the stylesheets and looks for each in the
 * rendered samples. Viewport and motion settings are reset before each test, because several tests
 * change them on the shared page.
 */
import { globSync, readFileSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { AppTheme } from '#platform/dsl/document/app-theme.ts';
import type { DESIGN_IDS } from '#platform/dsl/document/design-ids.ts';
import { DESKTOP_CONTENT, desktopSample, SIDE_NAV_SAMPLE, WEB_SAMPLE } from '#test/documents/style-samples.ts';
import { seriousAccessibilityFindings } from '#test/support/pages/accessibility.ts';
import { openStyleStage, type StyleStage } from '#test/support/pages/style-stage.ts';

type DesignId = (typeof DESIGN_IDS)[number];

let stage: StyleStage;
beforeAll(async () => {
  stage = await openStyleStage();
});
beforeEach(async () => {
  await stage.page.setViewportSize({ width: 1000, height: 800 });
  await stage.page.emulateMedia({ reducedMotion: 'no-preference' });
});
afterAll(() => stage.close());

/**
 * A theme passed in may replace the preset, but one that names none gets "default".
 */
const show = (theme: Partial<AppTheme>, children = WEB_SAMPLE) =>
  stage.showSample({ theme: { preset: 'default', ...theme } }, children);
/**
 * `computed` gives one value per match, and this takes the first. Tests that use it depend on the
 * order of elements in the sample.
 */
const first = async (selector: string, property: string) => (await stage.computed(selector, property))[0];

test('every class and attribute that the stylesheet selects is set by a renderer', async () => {
  const css = globSync(`${import.meta.dirname}/**/*.css`).map(file => readFileSync(file, 'utf8'));
  // Attributes are matched without their closing bracket, so `[data-kivo-x]` and
  // `[data-kivo-x="a"]` count as one hook.
  const missing = new Set(css.join('').match(/\.kivo-[\w-]+|\[data-kivo-[\w-]+/g));
  // The host's pages and the Builder set these, outside the app.
  for (const name of ['window', 'platform', 'preview-frame']) missing.delete(`[data-kivo-${name}`);
  // Guards against an empty search: if the glob or the pattern found nothing, the final check
  // would pass without testing anything.
  expect(missing.size).toBeGreaterThan(100);

  const i18n = { mode: 'auto' as const, defaultLocale: 'en', supportedLocales: ['en', 'ja'] };
  const windows = Object.values(DESKTOP_CONTENT).map(desktopSample);
  for (const [index, children] of [WEB_SAMPLE, SIDE_NAV_SAMPLE, ...windows].entries()) {
    // The sheet size cycles with the index, so samples 0, 1 and 2 get "sm", "md" and "lg", and
    // sample 3 starts again with "sm".
    await stage.showSample({ target: 'rarezaz', i18n }, children, { sheet: ['sm', 'md', 'lg'][index % 3] });
    // The bracket is added back here, which makes a selector that matches the attribute with any
    // value.
    const found = await stage.page.evaluate(
      hooks => hooks.filter(hook => document.querySelector(hook.startsWith('[') ? `${hook}]` : hook)),
      [...missing],
    );
    // A hook needs to appear in just one of the samples, so later ones search only for what is
    // left.
    for (const hook of found) missing.delete(hook);
  }
  expect([...missing]).toEqual([]);
});

/** A selector, a property, and the value that sets the language apart from the classic look. */
const TRAITS: Record<Exclude<DesignId, 'classic'>, [string, string, string]> = {
  magazine: ['.kivo-input', 'border-width', '0px 0px 1px'],
  cozy: ['.kivo-button', 'min-height', '34.56px'],
  swiss: ['.kivo-section-title::before', 'content', 'counter(kivo-section, decimal-leading-zero) / ""'],
  poster: ['.kivo-section--boxed', 'box-shadow', 'rgb(29, 32, 43) 5px 5px 0px 0px'],
  console: ['.kivo-hero-title', 'font-size', '28px'],
  bento: ['.kivo-stat-value', 'font-size', '72px'],
  notebook: ['.kivo-card--primary', 'rotate', '-0.8deg'],
  terminal: ['.kivo-label::before', 'content', '"$ " / ""'],
  marketplace: ['.kivo-card--default', 'padding', '0px'],
  fresh: ['.kivo-list-item', 'border-bottom-width', '1px'],
  exhibit: ['.kivo-h1', 'font-weight', '300'],
  luxe: ['.kivo-stat-label::after', 'width', '28px'],
  playful: ['.kivo-divider', 'border-top-style', 'dotted'],
  calm: ['[role=progressbar]', 'height', '6px'],
  zen: ['.kivo-text', 'line-height', '27.3px'],
  pixel: ['.kivo-hero-eyebrow::before', 'content', '"▶ " / ""'],
  sporty: ['.kivo-button', 'font-style', 'italic'],
  broadsheet: ['.kivo-section-body .kivo-text', 'text-align', 'justify'],
  bauhaus: ['.kivo-h1::after', 'width', '72px'],
};

test.each(Object.entries(TRAITS))('%s has its trait, which stays out of a nested app', async (design, trait) => {
  const [selector, property, value] = trait;
  await show({ design: design as DesignId });
  expect(await first(selector, property)).toBe(value);

  // Moves the design from the sample's scope to the root. The root is now an outer app with the
  // design, and the sample is an app nested in it without one.
  await stage.page.locator('#root').evaluate((root, design) => {
    root.querySelector('.app-theme-scope')?.removeAttribute('data-design');
    root.classList.add('app-theme-scope');
    root.dataset.design = design;
  }, design);
  const nested = await first(selector, property);
  // Removes the outer app again. This restores the shared page, and lets the last line read the
  // same element with no design around it.
  await stage.page.locator('#root').evaluate(root => {
    root.classList.remove('app-theme-scope');
    delete root.dataset.design;
  });
  // Two checks, because differing from the trait is not enough: the nested app must look just as
  // it would with no design outside it.
  expect(nested).not.toBe(value);
  expect(nested).toBe(await first(selector, property));
});

// Among the filled surfaces' content are buttons, badges and stats, which bring colours of their own.
test.each([
  ['poster', 'default'],
  ['bento', 'midnight'],
  ['sporty', 'default'],
  ['bauhaus', 'midnight'],
  ['playful', 'default'],
] as const)('text stays readable on the filled surfaces of %s in the theme "%s"', async (design, preset) => {
  await show({ design, preset });
  expect(await seriousAccessibilityFindings(stage.page)).toEqual([]);
});

test.each([
  ['playful', ['primary', 'accent', 'secondary', 'primary', 'accent']],
  ['bauhaus', ['primary', 'foreground', 'accent', 'primary', 'foreground']],
] as const)('%s colours a grid’s stats by their visible position', async (design, expected) => {
  // Greys make the tokens easy to tell apart: a lightness of 20% is 0.2 × 255 = 51 in each
  // channel, 40% is 102 and 60% is 153.
  const tokens = { primary: '0 0% 20%', accent: '0 0% 40%', secondary: '0 0% 60%', foreground: '0 0% 0%' };
  const grey = { primary: 51, accent: 102, secondary: 153, foreground: 0 };
  // The second of six stats has the condition `0 == 1` and is hidden, which leaves five. If it
  // still counted, the second visible stat of playful would get `secondary` instead of `accent`.
  const stats = [1, 0, 1, 1, 1, 1].map(shown => ({ type: 'Stat', label: 'A', value: '1', showIf: `${shown} == 1` }));
  await show({ design, preset: 'custom', tokens }, [{ type: 'Grid', children: stats }] as typeof WEB_SAMPLE);
  expect(await stage.computed('.kivo-stat', 'background-color')).toEqual(
    expected.map(token => `rgb(${grey[token]}, ${grey[token]}, ${grey[token]})`),
  );
});

// The first tile grows where that fills the grid. With 2 columns and 3 tiles it spans two columns:
// 2 + 1 + 1 = 4 cells, or two full rows. With 3 columns and 3 tiles it takes 2 × 2 cells: 4 + 1 +
// 1 = 6, again two full rows. On the narrower pages it stays a single cell.
test.each([
  [2, 3, 1000, 'auto / span 2'],
  [2, 4, 1000, 'auto'],
  [2, 3, 600, 'auto'],
  [3, 3, 1000, 'span 2 / span 2'],
  [4, 2, 1000, 'auto'],
  [3, 3, 700, 'auto'],
])(
  'the first bento tile of %i columns and %i tiles at %i px has the area "%s"',
  async (columns, count, width, area) => {
    await stage.page.setViewportSize({ width, height: 800 });
    const children = Array.from({ length: count }, () => ({ type: 'Stat', label: 'A', value: '1' }));
    await show({ design: 'bento' }, [{ type: 'Grid', columns, children }] as typeof WEB_SAMPLE);
    expect(await first('.kivo-grid > *', 'grid-area')).toBe(area);
  },
);

test('a language with its own hero surface hides the mesh, and bauhaus its shapes on a narrow page', async () => {
  const layers = '.kivo-hero-mesh, .kivo-hero-drift';
  await show({ design: 'swiss' });
  // Two values, as the selector matches one mesh and one drift layer. Swiss serves as the
  // counterexample that keeps both.
  expect(await stage.computed(layers, 'display')).toEqual(['block', 'block']);
  await show({ design: 'bauhaus' });
  expect(await stage.computed(layers, 'display')).toEqual(['none', 'none']);
  // Shows that the shape exists at the full width of 1000 px. Without this, the check on the
  // narrow page would also pass if the shape were never drawn.
  expect(await first('.kivo-hero::before', 'width')).toBe('240px');
  await stage.page.setViewportSize({ width: 600, height: 800 });
  expect(await first('.kivo-hero::before', 'content')).toBe('none');
});

test.each([
  ['swiss', 'rgba(52, 178, 119, 0.18)'],
  ['zen', 'rgba(0, 0, 0, 0)'],
] as const)('a dark palette gives the status badges of %s light text on %s', async (design, fill) => {
  await show({ design, palette: { hue: 200, mood: 'bold', appearance: 'dark' } });
  // The text colour is the same for both designs and only the fill differs. That of zen is fully
  // transparent.
  expect(await first('.kivo-badge--success', 'color')).toBe('rgb(124, 222, 177)');
  expect(await first('.kivo-badge--success', 'background-color')).toBe(fill);
});

test.each([
  ['poster', '3px 3px'],
  ['notebook', '2px 2px'],
  ['playful', '0px 4px'],
] as const)('a pressed button of %s moves by %s, but not with reduced motion', async (design, shift) => {
  await show({ design });
  // The mouse is pressed by hand rather than with a click, so that the button stays down while its
  // style is read.
  await stage.page.getByRole('button', { name: 'Sign up' }).hover();
  await stage.page.mouse.down();
  // Polled, because the shift may take a transition to reach its final value.
  await expect.poll(() => first('.kivo-button', 'translate')).toBe(shift);
  // The button is still held down here, so "none" comes from the motion setting and not from a
  // release.
  await stage.page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(() => first('.kivo-button', 'translate')).toBe('none');
  // The page is shared, and the next test would otherwise begin with the mouse button down.
  await stage.page.mouse.up();
});

test.each([
  ['a web page', WEB_SAMPLE],
  ['a desktop window with an open dialog', desktopSample(DESKTOP_CONTENT.padded)],
])('with reduced motion, every animation and transition of %s ends at once', async (_, children) => {
  const timings = async () => {
    // A set, because only the distinct values matter, not which element has them.
    const found = new Set<string>();
    for (const pseudo of ['', '::before', '::after']) {
      for (const property of ['animation-duration', 'animation-iteration-count', 'transition-duration'])
        for (const value of await stage.computed(`.app-theme-scope *${pseudo}`, property)) found.add(value);
    }
    return [...found];
  };
  await stage.showSample({ target: 'rarezaz', theme: { preset: 'default', design: 'terminal' } }, children, {
    sheet: 'sm',
  });
  // Either element will do: the web page has the hero's drift layer, the desktop window its open
  // dialog.
  await stage.page.locator('.kivo-hero-drift, .kivo-modal').waitFor();
  // Makes sure that there is motion to switch off, as a sample without any would prove little.
  expect((await timings()).length).toBeGreaterThan(3);
  await stage.page.emulateMedia({ reducedMotion: 'reduce' });
  // Both kinds of duration collapse into the one value of 0.00001 s, and the iteration count is 1,
  // so an endless animation stops too. The order is that in which the properties are read.
  expect(await timings()).toEqual(['1e-05s', '1']);
});

test('a clipped button shows its focus ring, and ornaments stay out of accessible names', async () => {
  const button = stage.page.getByRole('button', { name: 'Timetable', exact: true });
  await show({ design: 'sporty' });
  // A key press first, so that the browser treats the focus that follows as coming from the
  // keyboard and shows the ring.
  await stage.page.keyboard.press('Tab');
  await button.focus();
  expect(await first(':focus', 'clip-path')).toBe('none');
  await show({ design: 'terminal' });
  // The locator is looked up again in the new design. With an exact name, an ornament that became
  // part of the name would leave no match.
  expect(await button.count()).toBe(1);
});

test.each([
  ['regular', '14px', '14px'],
  ['comfortable', '12px', '15px'],
  ['compact', '11.5px', '11.5px'],
] as const)('at %s density an unsized button has %s text in a list and %s in a card', async (density, list, card) => {
  // Both samples on one page, so that one rendering has a button in a list and another in a card.
  await show({ density }, [...SIDE_NAV_SAMPLE, ...WEB_SAMPLE]);
  expect(await first('.kivo-list-item .kivo-button', 'font-size')).toBe(list);
  expect(await first('.kivo-grid .kivo-card .kivo-button', 'font-size')).toBe(card);
});
