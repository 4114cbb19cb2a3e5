/*
 * Runs the scheduler on stubbed globals and a fake clock, and checks how key combinations are
 * written and read. `page` stands for the browser's document and window: `show` flips its
 * visibility and `press` sends it key events. `ticking` registers ticks and reports how often they
 * have fired. Animation frames are built on the same fake timers, so frame-driven and timer-driven
 * ticks can both be counted exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DAY_MS } from '#base/durations.ts';
import { keyComboFromEvent, normalizeKeyCombo } from './key-combo.ts';
import { createScheduler, type KeyRegistration, type RuntimeMode } from './scheduler.ts';

const page = { document: new EventTarget() as EventTarget & { hidden: boolean }, window: new EventTarget() };

beforeEach(() => {
  page.document = Object.assign(new EventTarget(), { hidden: false });
  page.window = new EventTarget();
  for (const [name, value] of Object.entries(page)) vi.stubGlobal(name, value);
  vi.useFakeTimers();
  vi.stubGlobal('requestAnimationFrame', (draw: FrameRequestCallback) => setTimeout(() => draw(performance.now()), 16));
  // `clearTimeout` is read at this moment, so the fake timers must already be installed.
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function show(visible: boolean): void {
  page.document.hidden = !visible;
  page.document.dispatchEvent(new Event('visibilitychange'));
}

function ticking(mode: RuntimeMode, ...intervals: number[]) {
  const scheduler = createScheduler(mode);
  const ticks = intervals.map((intervalMs, index) => ({ id: `${index}`, intervalMs, fire: vi.fn() }));
  const stop = ticks.map(tick => scheduler.registerTick(tick));
  return { scheduler, stop, fired: () => ticks.map(({ fire }) => fire.mock.calls.length) };
}

test('long ticks use a timer, and short ones keep their pace on animation frames', () => {
  vi.advanceTimersByTime(50);
  const { fired, stop } = ticking('app', 1000, 100);
  const firedAfter = (ms: number) => vi.advanceTimersByTime(ms) && fired();
  // Frames come every 16 ms. The short tick fires on the first one, then is due at 116, 216 and so
  // on, and fires on the next frame: 128, 224. By 60,000 ms that makes 600. Counted from the late
  // frame instead, its period would grow to 112 ms, and it would fire about 536 times.
  expect([99, 900, 1, 59_000].map(firedAfter)).toEqual([
    [0, 1],
    [0, 10],
    [1, 10],
    [60, 600],
  ]);
  for (const end of stop) end();
  expect(vi.getTimerCount()).toBe(0);
});

test('a tick waits its whole period, also if that is longer than a timer can be', () => {
  // A timer delay cannot exceed 2^31 - 1 ms, about 24.8 days. The steps below end at day 30, 60,
  // 90 and 120, so the tick fires in the second and the fourth.
  const { fired } = ticking('app', 60 * DAY_MS);
  for (const expected of [0, 1, 1, 2]) {
    vi.advanceTimersByTime(30 * DAY_MS);
    expect(fired()).toEqual([expected]);
  }
});

test('nothing ticks while the page is hidden, also when it was hidden from the start', () => {
  page.document.hidden = true;
  // Registered while hidden, the ticks are kept but not started; the first resume starts them.
  const { scheduler, fired } = ticking('builder-preview', 1000, 500);
  vi.advanceTimersByTime(5000);
  expect(fired()).toEqual([0, 0]);
  show(true);
  vi.advanceTimersByTime(1000);
  // The 500 ms tick runs on frames: it fires at 16 ms and, due at 516, again at 528. The next
  // would be due at 1016.
  expect(fired()).toEqual([1, 2]);
  show(false);
  vi.advanceTimersByTime(5000);
  expect(fired()).toEqual([1, 2]);
  scheduler.dispose();
  show(true);
  expect(vi.getTimerCount()).toBe(0);
});

test('a tick replaces one with the same id, whose unregister becomes a no-op', () => {
  const { scheduler, fired, stop } = ticking('app', 1000);
  const fire = vi.fn(() => {
    throw new Error('broke');
  });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  scheduler.registerTick({ id: '0', intervalMs: 1000, fire });
  // The old unregister compares entries by identity, not by id, so the replacement stays. Its two
  // calls then show that a throw does not end a tick.
  stop[0]?.();
  vi.advanceTimersByTime(2000);
  expect([...fired(), fire.mock.calls.length]).toEqual([0, 2]);
  expect(log.mock.calls[0]).toEqual(["[kivo] tick '0' threw:", new Error('broke')]);
  log.mockRestore();
});

function press(key: string, more: Record<string, unknown> = {}): Event {
  const { type = 'keydown', target, ...fields } = more;
  const event = Object.assign(new Event(type as string, { cancelable: true }), { key, ...fields });
  // `target` is a getter on Event.prototype, so plain assignment would throw; an own property
  // shadows it.
  if (target) Object.defineProperty(event, 'target', { value: target });
  page.window.dispatchEvent(event);
  return event;
}

const binding = (keyCombo: string, more: Partial<KeyRegistration> = {}): KeyRegistration => ({
  id: 'b',
  event: 'keydown',
  keyCombo,
  fire: vi.fn(),
  allowRepeat: false,
  ignoreEditable: true,
  preventDefault: true,
  ...more,
});

test('the latest binding of a combination wins, even if it ignores the event', () => {
  const scheduler = createScheduler('app');
  const [first, last] = [binding('mod+s', { allowRepeat: true }), binding('mod+s')];
  scheduler.registerKey(first);
  const end = scheduler.registerKey(last);
  const save = { ctrlKey: true };
  expect(press('S', save).defaultPrevented).toBe(true);
  expect(press('s', { ...save, repeat: true }).defaultPrevented).toBe(true);
  press('s', { ...save, type: 'keyup' });
  press('s', { ...save, target: { tagName: 'INPUT' } });
  press('s', { ...save, target: { tagName: 'INPUT', disabled: true } });
  press('s', { ...save, target: { tagName: 'P', isContentEditable: true } });
  // The two calls are the first press and the one in the disabled input. The repeat is still
  // prevented, but does not fire.
  expect([first.fire, last.fire].map(fire => vi.mocked(fire).mock.calls.length)).toEqual([0, 2]);
  end();
  press('s', { ...save, repeat: true });
  expect(first.fire).toHaveBeenCalledOnce();
  scheduler.dispose();
  press('s', save);
  expect(first.fire).toHaveBeenCalledOnce();
});

test.each([
  ['app', 1, 1],
  ['builder-preview', 1, 0],
  ['static-preview', 0, 0],
] as const)('in mode %s ticks fire %i times and keys %i times', (mode, ticks, keys) => {
  const { scheduler, fired } = ticking(mode, 1000);
  const key = binding('escape');
  scheduler.registerKey(key);
  vi.advanceTimersByTime(1000);
  press('Escape');
  expect([...fired(), vi.mocked(key.fire).mock.calls.length]).toEqual([ticks, keys]);
});

// Empty parts are dropped, so in 'Mod+' the modifier itself becomes the main key and is refused.
// Cmd and Ctrl both map to mod, which makes them duplicates.
test.each([
  [' Shift + Cmd + k', 'mod+shift+k'],
  ['Ctrl+Alt+Delete', 'mod+alt+delete'],
  ['ArrowLeft', 'arrowleft'],
  ['Mod+`', 'mod+`'],
  [5, 'Key combo must be a string, got number'],
  [' + ', "Empty key combo: ' + '"],
  ['Mod+', "Key combo 'Mod+' has only modifier(s); needs a main key (a-z, 0-9, ArrowLeft, Escape, etc.)"],
  [
    'Mod+Enter2',
    "Unknown main key 'enter2' in 'Mod+Enter2'. Use single chars (a-z, 0-9) or named keys: arrowleft, arrowright, arrowup, arrowdown, enter, escape, space, tab, backspace, delete...",
  ],
  ['Hyper+K', "Unknown modifier 'hyper' in 'Hyper+K'. Allowed: Mod, Cmd, Ctrl, Shift, Alt"],
  ['Cmd+Ctrl+K', "Duplicate modifier 'ctrl' in 'Cmd+Ctrl+K'"],
])('the combination %j', (combo, expected) => {
  const read = () => {
    try {
      return normalizeKeyCombo(combo);
    } catch (error) {
      return (error as Error).message;
    }
  };
  expect(read()).toBe(expected);
});

// A non-Latin character on a letter key is read from the key's position, so shortcuts work in
// those layouts. A typed Latin letter wins over the position, and a key without a letter position
// keeps its character.
test.each([
  ['с', 'KeyC', 'c'],
  ['Ψ', 'KeyC', 'c'],
  ['\u093f', 'KeyF', 'f'],
  // On a French keyboard, the key beside Tab types "a".
  ['a', 'KeyQ', 'a'],
  ['ñ', 'Semicolon', 'ñ'],
  ['ж', 'Semicolon', 'ж'],
  ['ArrowUp', 'ArrowUp', 'arrowup'],
])('%s on the key %s is the combination %s', (key, code, combo) => {
  expect(keyComboFromEvent({ key, code } as KeyboardEvent)).toBe(combo);
});

test.each([
  ['MacIntel', 'mod+space', 'space'],
  ['Win32', 'space', 'mod+space'],
])('on %s the command key and the control key are told apart', (platform, command, control) => {
  vi.stubGlobal('navigator', { platform, userAgent: '' });
  const combo = (fields: object) => keyComboFromEvent({ key: ' ', ...fields } as KeyboardEvent);
  // On a Mac the control key adds no modifier, so Control+Space reads as plain space; elsewhere
  // the same goes for the command key.
  expect([combo({ metaKey: true }), combo({ ctrlKey: true })]).toEqual([command, control]);
});
