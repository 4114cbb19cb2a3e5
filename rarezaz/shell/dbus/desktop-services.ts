import { pathToFileURL } from 'node:url';
import type { Notifications, OpenDialogOptions, SaveDialogOptions, Tray } from '../desktop-shell.ts';
import { BusNotifications, type NotificationSender } from './notifications.ts';
import { portalPrefersDark, showPortalFileDialog } from './portal.ts';
import { dictionary, SessionBus, unavailableWarning } from './session-bus.ts';
import { busTray } from './tray.ts';

const FILE_MANAGER = {
  destination: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
};

/**
 * What a Linux desktop offers on its session bus. Any of these services may be missing, and nothing connects until
 * used.
 */
export class DesktopServices {
  readonly tray: Tray;
  readonly notifications: Notifications;
  readonly #address: string;
  readonly #desktopId: string;
  readonly #bus: SessionBus;
  readonly #warnOfProgress = unavailableWarning('taskbar progress');

  constructor(address: string, program: NotificationSender) {
    this.#address = address;
    this.#desktopId = program.desktopId;
    this.#bus = new SessionBus(address);
    this.tray = busTray(address, program.desktopId);
    this.notifications = new BusNotifications(this.#bus, program);
  }

  /** Rejects without a portal. */
  prefersDark(): Promise<boolean> {
    return portalPrefersDark(this.#bus);
  }

  /** Rejects without a portal. */
  showFileDialog(
    dialog: OpenDialogOptions | SaveDialogOptions,
    parent?: number,
    closed?: AbortSignal,
  ): Promise<readonly string[]> {
    return showPortalFileDialog(this.#address, dialog, parent, closed);
  }

  /** Rejects without a file manager. */
  reveal(path: string): Promise<void> {
    return this.#bus.call(FILE_MANAGER, 'ShowItems', 'ass', [pathToFileURL(path).href], '');
  }

  /** Docks and taskbars show one progress bar for the program, not one per window. */
  setProgress(fraction: number | undefined): void {
    const entry = `application://${this.#desktopId}.desktop`;
    const state = dictionary({ progress: ['d', fraction ?? 0], 'progress-visible': ['b', fraction !== undefined] });
    this.#bus
      .emit('/LauncherEntry', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', entry, state)
      .catch(this.#warnOfProgress);
  }

  close(): void {
    this.#bus.close();
  }
}
