// System notifications for agent turns that end while the window is unfocused. They are optional, so failures are
// ignored.
import type { Translator } from '#i18n/translator.ts';

// Headless runs load this module too, so it declares the little that it uses of the DOM; `supported` guards every use.
declare const window: { focus(): void };
declare const document: { visibilityState: string; hasFocus(): boolean };
declare const Notification: {
  permission: string;
  requestPermission(): Promise<string>;
  new (title: string, options: object): { onclick: () => void; close(): void };
};

export const supported = (): boolean => typeof window !== 'undefined' && 'Notification' in window;

/** Requests notification permission when a turn starts, unless the user has already decided. */
export function primeTurnNotification(): void {
  if (!supported() || Notification.permission !== 'default') return;
  Promise.try(() => Notification.requestPermission()).catch(() => {
    // Treated like a denial: the turn runs without a notification.
  });
}

/** Tells the user that a turn of one of an app's agents has succeeded or failed. */
export function notifyTurnResult(ok: boolean, appId: string, t: Translator | undefined): void {
  notifyTurnDone({
    tag: `kivo-agent-${appId}`,
    ...(ok
      ? {
          title: t?.('turnNotify.doneTitle') ?? 'AI reply is ready',
          body: t?.('turnNotify.doneBody') ?? 'Click to return and view the result',
        }
      : {
          title: t?.('turnNotify.errorTitle') ?? "The AI run didn't finish",
          body: t?.('turnNotify.errorBody') ?? 'Click to return for details',
        }),
  });
}

/** A notification replaces an earlier one with the same tag. */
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
