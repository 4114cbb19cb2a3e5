import type { HostEvent, HostEvents } from '#rarezaz/shared/api.ts';
import type { DesktopShell, ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';

type Payload<Event extends HostEvent> = HostEvents[Event] extends undefined ? [] : [HostEvents[Event]];

/** Sends an event to every live window. */
export type Broadcast = <Event extends HostEvent>(event: Event, ...payload: Payload<Event>) => void;

/** Sends an event to one page; does nothing if the page is gone. */
export function sendEvent<Event extends HostEvent>(page: ShellPage, event: Event, ...payload: Payload<Event>): void {
  // Commands come from menus, tray icons and shortcuts, which the page's own input events don't cover.
  if (event === 'host:command') page.recordUserAction();
  page.send(event, ...payload);
}

/** Navigates a page that may still be loading. */
export function navigate(page: ShellPage, route: string): void {
  inBackground(
    'navigate',
    untilListening(page).then(() => sendEvent(page, 'host:navigate', { route })),
  );
}

/** Waits until the root view has subscribed and set `data-kivo-window`. Events sent before that are lost. */
export async function untilListening(page: ShellPage): Promise<void> {
  // Rejects if the page closes first, and then there is nothing left to wait for.
  await page.executeScript(`(${waitForRootView})()`).catch(() => {});
}

declare const document: { documentElement: { dataset: Record<string, string | undefined> } };

/** Serialized and evaluated in the page, so it must not reference outer variables. */
async function waitForRootView(): Promise<void> {
  while (!document.documentElement.dataset.kivoWindow) await new Promise(resolve => setTimeout(resolve, 20));
}

export const broadcastToAll =
  (shell: Pick<DesktopShell, 'allWindows'>): Broadcast =>
  (event, ...payload) => {
    for (const { page, isDestroyed } of shell.allWindows) if (!isDestroyed) sendEvent(page, event, ...payload);
  };
