import { escapeHtml } from '#base/escape-html.ts';
import type { DesktopNotification, Notifications } from '../desktop-shell.ts';
import { runCallback } from '../run-callback.ts';
import { busText, dictionary, type SessionBus, unavailableWarning } from './session-bus.ts';

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

const NEW_NOTIFICATION = 0;
const DEFAULT_TIMEOUT = -1;

export interface NotificationSender {
  readonly appName: string;
  readonly icon: string;
  /** The name of the program's desktop entry, without ".desktop". */
  readonly desktopId: string;
}

export class BusNotifications implements Notifications {
  readonly #bus: SessionBus;
  readonly #sender: NotificationSender;
  /** By notification id. */
  readonly #clickHandlers = new Map<number, () => void>();
  readonly #idByTag = new Map<string, number>();
  readonly #warn = unavailableWarning('notifications');
  #subscribed: Promise<unknown> | undefined;

  constructor(bus: SessionBus, sender: NotificationSender) {
    this.#bus = bus;
    this.#sender = sender;
  }

  async show({ title, body, silent = false, tag = '', onClick }: DesktopNotification): Promise<boolean> {
    const { appName, icon, desktopId } = this.#sender;
    try {
      if (onClick) this.#subscribed ??= this.#subscribe();
      await this.#subscribed;
      // Asked every time: another notification daemon may have taken over.
      const capabilities = await this.#bus.call<string[]>(SERVICE, 'GetCapabilities');
      // Only the body is parsed as markup, never the title.
      const texts = [title, capabilities.includes('body-markup') ? escapeHtml(body) : body].map(busText);
      const actions = onClick ? ['default', appName] : [];
      const hints = dictionary({ 'suppress-sound': ['b', silent], 'desktop-entry': ['s', desktopId] });
      const replaced = this.#idByTag.get(tag) ?? NEW_NOTIFICATION;
      const notification = [appName, replaced, icon, ...texts, actions, hints, DEFAULT_TIMEOUT];
      const id = await this.#bus.call<number>(SERVICE, 'Notify', 'susssasa{sv}i', ...notification);
      if (tag) this.#idByTag.set(tag, id);
      if (onClick) this.#clickHandlers.set(id, onClick);
      return true;
    } catch (error) {
      this.#warn(error as Error);
      return false;
    }
  }

  #subscribe(): Promise<unknown> {
    return Promise.all([
      this.#bus.onSignal(SERVICE, 'ActionInvoked', (id: number) => runCallback(this.#clickHandlers.get(id))),
      this.#bus.onSignal(SERVICE, 'NotificationClosed', (id: number) => this.#clickHandlers.delete(id)),
    ]);
  }
}
