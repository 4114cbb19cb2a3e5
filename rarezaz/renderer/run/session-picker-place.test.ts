import { expect, test } from 'vitest';
import { sessionPickerPlace } from './session-picker-place.ts';

test.each([
  ['switcher', 'app-toolbar', 'title-bar'],
  ['sidebar', 'app-sidebar', 'app-sidebar'],
  ['documents', undefined, 'title-bar'],
  ['hidden', undefined, undefined],
] as const)('mode "%s": %s in a window of its own, else %s', (mode, own, launcher) => {
  expect([sessionPickerPlace(mode, true), sessionPickerPlace(mode, false)]).toEqual([own, launcher]);
});
