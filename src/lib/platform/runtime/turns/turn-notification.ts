// System notifications for agent turns that end while nobody looks. None of this may disturb a turn: failures are ignored.

export const supported = (): boolean => typeof window !== 'undefined' && 'Notification' in window;

/** Asks the user for permission, once, while a turn starts. */
export function primeTurnNotification(): void {
  if (!supported() || Notification.permission !== 'default') return;
  Promise.try(() => Notification.requestPermission()).catch(() => {});
}

/** A new notice replaces an earlier one of the same tag. */
export function notifyTurnDone({ title, body, tag }: { title: string; body: string; tag: string }): void {
  if (!supported() || Notification.permission !== 'granted') return;
  if (document.visibilityState === 'visible' && document.hasFocus()) return;
  try {
    const notice = new Notification(title, { body, tag, icon: '/icon.svg' });
    notice.onclick = () => {
      window.focus();
      notice.close();
    };
  } catch {
    // Some browsers offer notifications only to service workers.
  }
}
