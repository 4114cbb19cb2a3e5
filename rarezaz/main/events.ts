import type { HostEvent, HostEvents } from '../shared/api.ts';
import type { DesktopShell, ShellPage } from '../shell/desktop-shell.ts';

type Payload<Event extends HostEvent> = HostEvents[Event] extends undefined ? [] : [HostEvents[Event]];

/** Sends an event to every live window. */
export type Broadcast = <Event extends HostEvent>(event: Event, ...payload: Payload<Event>) => void;

/** Tells one page; nothing happens when it is gone. */
export function sendEvent<Event extends HostEvent>(page: ShellPage, event: Event, ...payload: Payload<Event>): void {
  page.send(event, ...payload);
}

export const broadcastToAll =
  (shell: Pick<DesktopShell, 'allWindows'>): Broadcast =>
  (event, ...payload) => {
    for (const { page, isDestroyed } of shell.allWindows) if (!isDestroyed) sendEvent(page, event, ...payload);
  };
