/*
 * Drives the composition logic without React, using bare event objects and fake timers, so that
 * both guards after a composition can be checked separately: the flag cleared by a timer and the
 * time since the end.
 */
import type { KeyboardEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { createImeSafeEnter } from './use-ime-safe-enter.ts';

const press = (timeStamp: number, { key = 'Enter', shiftKey = false, isComposing = false, keyCode = 13 } = {}) =>
  ({ key, shiftKey, timeStamp, nativeEvent: { isComposing, keyCode } }) as KeyboardEvent;

test('Enter submits, except with Shift and during or right after IME composition', () => {
  vi.useFakeTimers();
  const { compositionProps, isSubmitEnter } = createImeSafeEnter();
  expect(isSubmitEnter(press(0))).toBe(true);
  expect(isSubmitEnter(press(0, { shiftKey: true }))).toBe(false);
  expect(isSubmitEnter(press(0, { key: 'a' }))).toBe(false);
  expect(isSubmitEnter(press(0, { isComposing: true }))).toBe(false);
  expect(isSubmitEnter(press(0, { keyCode: 229 }))).toBe(false);

  compositionProps.onCompositionStart();
  expect(isSubmitEnter(press(500))).toBe(false);
  compositionProps.onCompositionEnd({ timeStamp: 1000 });
  // 1000 ms have passed, but the timer hasn't run, so the flag still blocks.
  expect(isSubmitEnter(press(2000))).toBe(false);
  vi.runAllTimers();
  // Exactly 100 ms after the end is still too early; 101 ms passes.
  expect(isSubmitEnter(press(1100))).toBe(false);
  expect(isSubmitEnter(press(1101))).toBe(true);
  vi.useRealTimers();
});
