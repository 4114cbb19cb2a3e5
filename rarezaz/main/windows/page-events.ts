import type { HostEvent, HostEvents } from '#rarezaz/shared/api.ts';
import type { DesktopShell, ShellPage } from '#rarezaz/shell/desktop-shell.ts';
import { inBackground } from '../background.ts';

type Payload<Event extends HostEvent> = HostEvents[Event] extends undefined ? [] : [HostEvents[Event]];

/** Sends an event to every live window. */
export type Broadcast = <Event extends HostEvent>(event: Event, ...payload: Payload<Event>) => void;

/** Tells one page; nothing happens when it is gone. */
export function sendEvent<Event extends HostEvent>(page: ShellPage, event: Event, ...payload: Payload<Event>): void {
  page.send(event, ...payload);
}

/** Shows another route in a page that may still be loading. */
export function navigate(page: ShellPage, route: string): void {
  inBackground(
    'navigate',
    untilListening(page).then(() => sendEvent(page, 'host:navigate', { route })),
  );
}

/** What a page is told before it listens, it misses. Its root view marks the document when it does. */
export async function untilListening(page: ShellPage): Promise<void> {
  // A page that closes meanwhile has nothing to miss.
  await page.executeScript(`(${waitForRootView})()`).catch(() => {});
}

/** Runs in the page: only its text gets there. */
async function waitForRootView(): Promise<void> {
  while (!document.documentElement.dataset.kivoWindow) await new Promise(later => setTimeout(later, 20));
}

export const broadcastToAll =
  (shell: Pick<DesktopShell, 'allWindows'>): Broadcast =>
  (event, ...payload) => {
    for (const { page, isDestroyed } of shell.allWindows) if (!isDestroyed) sendEvent(page, event, ...payload);
  };
