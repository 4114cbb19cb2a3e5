/*
 * Checks the theme presets' colours and fonts as the browser computes them, on one page shared by
 * all tests. The contrast test reads each token pair through a scratch element, turns the RGB
 * values into luminances and compares their ratio with 4.5. The other tests build small app scopes
 * by hand and read their computed styles.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { bodyFontStack, displayFontStack } from '#platform/dsl/design/fonts.ts';
import { THEME_PRESET_IDS } from '#platform/dsl/document/design-ids.ts';
import { openTestPage, type TestPage } from '#test/support/pages/page.ts';

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('ui-kit-page');
});
afterAll(() => opened.close());

/** Pairs of text and background tokens. */
const PAIRS = [
  ['foreground', 'background'],
  ['foreground', 'muted'],
  ['muted-foreground', 'background'],
  ['muted-foreground', 'muted'],
  ['primary', 'background'],
  ['primary-foreground', 'primary'],
  ['secondary-foreground', 'secondary'],
  ['accent-foreground', 'accent'],
  ['destructive', 'background'],
  ['destructive-foreground', 'destructive'],
] as const;

/** The computed RGB values of each pair. */
function colorsOf(theme: string): Promise<[number[], number[]][]> {
  // The callback runs in the browser and can't see this module's variables, so the theme and the
  // pairs are passed as arguments.
  return opened.page.evaluate(
    ({ theme, pairs }) => {
      // A new scope for each call, so no theme or inline style carries over from an earlier one.
      const scope = document.body.appendChild(document.createElement('div'));
      scope.className = 'app-theme-scope';
      scope.dataset.theme = theme;
      const { style } = scope;
      // Assigning the token to `color` and reading it back makes the browser resolve the variable
      // and convert HSL to RGB. Each read must finish before the next one overwrites the colour.
      const read = (token: string) => {
        style.color = `hsl(var(--${token}))`;
        return (getComputedStyle(scope).color.match(/[\d.]+/g) ?? []).map(Number);
      };
      return pairs.map(([text, surface]): [number[], number[]] => [read(text), read(surface)]);
    },
    { theme, pairs: PAIRS },
  );
}

/**
 * Relative luminance as WCAG defines it: 0 for black, 1 for white. A grey of 128 comes to about
 * 0.22, not 0.5, because the channels are made linear first.
 */
function luminance(rgb: readonly number[]): number {
  const [red = 0, green = 0, blue = 0] = rgb.map(channel => {
    const fraction = channel / 255;
    return fraction <= 0.04045 ? fraction / 12.92 : ((fraction + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/**
 * Sorting makes the order of the arguments irrelevant. White and black give 1.05 / 0.05 = 21, and
 * two equal colours give 1.
 */
function contrast(a: readonly number[], b: readonly number[]): number {
  const [darker = 0, lighter = 0] = [luminance(a), luminance(b)].sort((x, y) => x - y);
  return (lighter + 0.05) / (darker + 0.05);
}

// The native theme is left out because it applies to desktop apps only. The scope here has no
// target, so it would look like the default and fail the last check.
test.each(THEME_PRESET_IDS.filter(id => id !== 'rarezaz-native'))(
  'text has a contrast of at least 4.5:1 in the theme "%s"',
  async theme => {
    const colors = await colorsOf(theme);
    // Keeps the pairs rather than their ratios, so that a failure names the tokens that are too
    // faint.
    const faint = PAIRS.filter((_, index) => contrast(...(colors[index] as [number[], number[]])) < 4.5);
    expect(faint).toEqual([]);
    // Catches a preset that has no rules and so falls back to the default.
    if (theme !== 'default') expect(colors).not.toEqual(await colorsOf('default'));
  },
);

// The app sits inside a host element with a dark scheme. The host's surface token must still
// resolve to the app's own light background there.
test('the host’s controls in a light app are light, also with a dark system', async () => {
  const colors = await opened.page.evaluate(() => {
    document.body.innerHTML = `<div data-shell-scheme="warm-dark"><div class="app-theme-scope" data-theme="ocean">
      <i style="color: hsl(var(--shell-surface))"></i><i style="color: hsl(var(--background))"></i></div></div>`;
    return [...document.querySelectorAll('i')].map(element => getComputedStyle(element).color);
  });
  expect(colors[0]).toBe(colors[1]);
});

test('an app’s fonts apply to its text and headings, with the system fonts as the fallback', async () => {
  const style = `--font-sans: ${bodyFontStack('inter')}; --display-font: ${displayFontStack('inter')}`;
  const [system = '', text = '', heading] = await opened.page.evaluate(style => {
    const scope = document.body.appendChild(document.createElement('div'));
    scope.className = 'app-theme-scope';
    scope.innerHTML = '<p></p><h1 class="font-display"></h1>';
    // Read before the fonts are set, since the inherited stack must reappear at the end of the new
    // ones.
    const system = getComputedStyle(scope).fontFamily;
    scope.setAttribute('style', style);
    return [system, ...[...scope.children].map(child => getComputedStyle(child).fontFamily)];
  }, style);
  expect(text).toBe(`Inter, ui-sans-serif, system-ui, sans-serif, ${system}`);
  // The heading's stack ends with the whole body stack, so it falls back to the app's text font
  // before the system's.
  expect(heading).toBe(`Inter, ui-sans-serif, system-ui, sans-serif, ${text}`);
});
