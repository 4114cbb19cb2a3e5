/*
 * Tests the native menu and accent colour helpers against a recording shell, which keeps the menus
 * it is given so that a test can click or close them itself.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';
import { chooseMenuItem, menuOutline, RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { popupNativeMenu, systemAccentColor, watchAccentColor } from './native-ui.ts';

afterEach(() => vi.useRealTimers());

/**
 * Entries are typed loosely so that tests can pass malformed ones. The menu is shown
 * synchronously, so it can be read right after the call, and `shown` is undefined if there was
 * none.
 */
function popup(entries: readonly object[]) {
  const shell = new RecordingShell();
  const window = shell.createWindow({ title: '', width: 1, height: 1 });
  return { window, choice: popupNativeMenu(shell, window.page, entries as PopupMenuEntry[]), shown: shell.popups[0] };
}

test('a context menu shows at most 64 entries and replies with the position, separators included', async () => {
  // Having a `separator` key is enough to make a separator, even when it is false. Only `enabled:
  // false` disables an entry, so 0 leaves it enabled.
  const odd = [{}, { separator: false }, { label: 'x'.repeat(250), enabled: 0 }, { label: 7, enabled: false }];
  // Each generated label equals its index, so of the 70 entries "#63" is the last one kept.
  const { window, choice, shown } = popup([...odd, ...Array.from({ length: 66 }, (_, n) => ({ label: `#${n + 4}` }))]);
  expect(shown?.window).toBe(window);
  expect(shown?.menu).toHaveLength(64);
  expect(menuOutline(shown?.menu).slice(0, 4)).toEqual(['', '-', 'x'.repeat(200), '(7)']);
  chooseMenuItem(shown?.menu, '#63');
  expect(await choice).toBe(63);
});

// Closing starts a 100 ms timer that resolves with null. A click at 99 ms settles the promise
// first, while one at 100 ms comes too late to change it.
test.each([
  [99, 0],
  [100, null],
])('a click %i ms after the menu closed replies %j', async (delay, reply) => {
  vi.useFakeTimers();
  const { choice, shown } = popup([{ label: 'A' }]);
  shown?.close();
  vi.advanceTimersByTime(delay);
  chooseMenuItem(shown?.menu, 'A');
  expect(await choice).toBe(reply);
});

test.each([[[]], [[{ separator: true }]]])('no menu is shown for %j', async entries => {
  const { choice, shown } = popup(entries);
  expect([await choice, shown]).toEqual([null, undefined]);
});

test.each([
  ['win32', 'ff0000', ['ff0000', null]],
  ['linux', null, []],
] as const)('the accent colour on %s', (platform, color, changes) => {
  const shell = new RecordingShell({ platform });
  const seen: unknown[] = [];
  watchAccentColor(shell, each => seen.push(each));
  shell.accentColor = 'ff0000';
  shell.emit('accent-color-changed');
  expect(systemAccentColor(shell)).toBe(color);
  // An empty colour is reported as null. On Linux nothing subscribes, so neither event is seen.
  shell.accentColor = '';
  shell.emit('accent-color-changed');
  expect(seen).toEqual(changes);
});
