/*
 * Runs `sessionPickerPlace` on a table of modes, once as a standalone window and once as the
 * launcher, and compares both places with the row's last two values.
 */
import { expect, test } from 'vitest';
import { sessionPickerPlace } from './session-picker-place.ts';

test.each([
  ['switcher', true, 'app-toolbar', 'title-bar'],
  ['sidebar', true, 'app-sidebar', 'app-sidebar'],
  ['sidebar', false, 'app-toolbar', 'title-bar'],
  ['documents', true, undefined, 'title-bar'],
  ['hidden', false, undefined, undefined],
] as const)('mode "%s", WindowShell %s: %s in a window of its own, else %s', (mode, hasWindowShell, own, launcher) => {
  const places = [true, false].map(isStandalone => sessionPickerPlace(mode, { isStandalone, hasWindowShell }));
  expect(places).toEqual([own, launcher]);
});
