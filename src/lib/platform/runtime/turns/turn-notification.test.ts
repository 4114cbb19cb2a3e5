import { afterEach, expect, test, vi } from 'vitest';
import { notifyTurnDone, primeTurnNotification } from './turn-notification.ts';

afterEach(() => void vi.unstubAllGlobals());

/** Stubs the page globals that notifications use. */
function page({ permission = 'granted', visible = false, focused = false }) {
  const shown: { title: string; options: object; onclick?: () => void; close: () => void }[] = [];
  class Notification {
    static permission = permission;
    static requestPermission = vi.fn(() => Promise.reject(new Error('dismissed')));
    close = vi.fn();
    constructor(title: string, options: object) {
      shown.push(Object.assign(this, { title, options }));
    }
  }
  const window = { Notification, focus: vi.fn() };
  vi.stubGlobal('window', window);
  vi.stubGlobal('Notification', Notification);
  vi.stubGlobal('document', { visibilityState: visible ? 'visible' : 'hidden', hasFocus: () => focused });
  return { shown, window, asked: Notification.requestPermission };
}

test.each([
  [{}, 1],
  [{ visible: true }, 1],
  [{ visible: true, focused: true }, 0],
  [{ permission: 'denied' }, 0],
])('notifies only when the page is hidden or unfocused: %j', (situation, times) => {
  const { shown, window } = page(situation);
  notifyTurnDone({ title: 'Ready', body: 'Look', tag: 'kivo-agent-a' });
  expect(shown).toHaveLength(times);
  if (!shown[0]) return;
  expect(shown[0]).toMatchObject({ title: 'Ready', options: { body: 'Look', tag: 'kivo-agent-a', icon: '/icon.svg' } });
  shown[0].onclick?.();
  expect([window.focus, shown[0].close].map(done => vi.mocked(done).mock.calls.length)).toEqual([1, 1]);
});

test('requests permission only while undecided, and never without a window', () => {
  primeTurnNotification();
  const undecided = page({ permission: 'default' });
  primeTurnNotification();
  expect(undecided.asked).toHaveBeenCalledOnce();
  const denied = page({ permission: 'denied' });
  primeTurnNotification();
  expect(denied.asked).not.toHaveBeenCalled();
});
