/*
 * Checks which style rules win when an app sits inside a host page, depending on its data
 * attributes. `styleOf` builds such a pair of elements and returns the computed values in the
 * order asked for. The tests then compare a web app with a desktop app, which differ in the
 * `target` attribute. The page is shared, so emulated media and root variables set by one test
 * last into those after it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestPage, type TestPage } from '#test/support/pages/page.ts';

let opened: TestPage;
beforeAll(async () => {
  opened = await openTestPage('ui-kit-page');
});
afterAll(() => opened.close());

/** The computed style of an app root with these data attributes, inside a host page. */
async function styleOf(dataset: Record<string, string>, properties: readonly string[]): Promise<string[]> {
  return opened.page.evaluate(
    ({ dataset, properties }) => {
      // Each call adds a new pair and leaves the old ones in place, so attributes never mix
      // between calls.
      const page = document.body.appendChild(document.createElement('div'));
      page.className = 'host-chrome';
      const app = page.appendChild(document.createElement('div'));
      app.className = 'app-theme-scope';
      Object.assign(app.dataset, dataset);
      // Ties two plain properties to theme tokens, so that reading `background-color` and `color`
      // gives the resolved tokens as RGB.
      app.style.backgroundColor = 'hsl(var(--background))';
      app.style.color = 'hsl(var(--primary))';
      const style = getComputedStyle(app);
      return properties.map(name => style.getPropertyValue(name).trim());
    },
    { dataset, properties },
  );
}

const desktop = { target: 'rarezaz', theme: 'rarezaz-native' };
const look = ['background-color', 'color'];

test('a desktop app keeps its density but uses desktop font sizes', async () => {
  const sizes = ['--spacing', '--text-sm', '--text-xl'];
  expect(await styleOf({ density: 'compact' }, sizes)).toEqual(['.22rem', '.8125rem', '1.1875rem']);
  // The spacing is the same as in the web app above, while the font sizes turn from rem into fixed
  // pixels.
  expect(await styleOf({ ...desktop, density: 'compact' }, sizes)).toEqual(['.22rem', '13px', '17px']);
});

test('the native theme follows the system scheme and accent, in desktop apps only', async () => {
  const [white, blue] = ['rgb(255, 255, 255)', 'rgb(0, 123, 255)'];
  expect(await styleOf(desktop, look)).toEqual([white, blue]);
  // Without the desktop target, the native theme must look just like an app with no theme at all.
  expect(await styleOf({ theme: 'rarezaz-native' }, look)).toEqual(await styleOf({}, look));

  await opened.page.emulateMedia({ colorScheme: 'dark' });
  // Stands in for the accent that the system would supply. A hue of 0 at full saturation and half
  // lightness is pure red, hence `rgb(255, 0, 0)` below.
  await opened.page.evaluate(() => document.documentElement.style.setProperty('--kivo-system-accent', '0 100% 50%'));
  expect(await styleOf(desktop, look)).toEqual(['rgb(31, 31, 31)', 'rgb(255, 0, 0)']);
  // The dark system is still emulated here, so this shows that a light web theme doesn't follow
  // it.
  expect(await styleOf({ theme: 'ocean' }, ['color-scheme'])).toEqual(['light']);
});

test('text is selectable in web apps but not in desktop apps', async () => {
  expect(await styleOf({}, ['user-select'])).toEqual(['text']);
  expect(await styleOf(desktop, ['user-select'])).not.toEqual(['text']);
});
