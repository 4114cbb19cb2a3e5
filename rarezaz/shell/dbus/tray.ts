import type { InterfaceDefinition } from 'dbus-native';
import { Emitter } from '#base/emitter.ts';
import type { PlainMenu, Tray, TrayIcon, TrayImage } from '../desktop-shell.ts';
import { runCallback } from '../run-callback.ts';
import { busText, SessionBus, unavailableWarning } from './session-bus.ts';
import { MENU_INTERFACE, TrayMenu } from './tray-menu.ts';

const WATCHER = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const ITEM_INTERFACE = 'org.kde.StatusNotifierItem';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/Menu';

/** Tray icons over the StatusNotifierItem protocol. */
export function busTray(address: string, desktopId: string): Tray {
  const warn = unavailableWarning('tray icons');
  let count = 0;
  // Each icon has its own connection: closing it is the protocol's only way to remove an icon.
  return { create: image => new StatusNotifierItem(new SessionBus(address), `${desktopId}-${++count}`, image, warn) };
}

class StatusNotifierItem extends Emitter<{ click: [] }> implements TrayIcon {
  readonly #bus: SessionBus;
  readonly #menu = new TrayMenu();
  readonly #warn: (error: Error) => void;
  #tooltip = '';
  #isDestroyed = false;

  constructor(bus: SessionBus, id: string, image: TrayImage, warn: (error: Error) => void) {
    super();
    this.#bus = bus;
    this.#warn = warn;
    this.#inBackground(this.#publish(id, image));
  }

  setTooltip(text: string): void {
    this.#tooltip = busText(text);
    for (const signal of ['NewTitle', 'NewToolTip'])
      this.#inBackground(this.#bus.emit(ITEM_PATH, ITEM_INTERFACE, signal));
  }

  setMenu(menu: PlainMenu | undefined): void {
    this.#menu.set(menu ?? []);
    this.#inBackground(this.#bus.emit(MENU_PATH, MENU_INTERFACE, 'LayoutUpdated', 'ui', this.#menu.revision, 0));
  }

  destroy(): void {
    this.#isDestroyed = true;
    this.#bus.close();
  }

  async #publish(id: string, image: TrayImage): Promise<void> {
    await this.#bus.export(ITEM_PATH, this.#definition(id, image));
    await this.#bus.export(MENU_PATH, this.#menu.definition);
    // The panel may start after the host, as at login, or be restarted.
    await this.#bus.onOwnerChanged(WATCHER, isRunning => isRunning && this.#inBackground(this.#register()));
    await this.#register();
  }

  async #register(): Promise<void> {
    await this.#bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', await this.#bus.name());
  }

  #definition(id: string, image: TrayImage): InterfaceDefinition {
    const pixmaps = [[image.width, image.height, toArgb(image)]];
    const property = (type: string, get: () => unknown) => ({ type, access: 'read', get }) as const;
    return {
      name: ITEM_INTERFACE,
      properties: {
        Category: property('s', () => 'ApplicationStatus'),
        Id: property('s', () => id),
        Title: property('s', () => this.#tooltip),
        Status: property('s', () => 'Active'),
        IconName: property('s', () => ''),
        IconPixmap: property('a(iiay)', () => pixmaps),
        ToolTip: property('(sa(iiay)ss)', () => ['', [], this.#tooltip, '']),
        ItemIsMenu: property('b', () => false),
        Menu: property('o', () => MENU_PATH),
      },
      signals: { NewTitle: {}, NewToolTip: {} },
      methods: { Activate: { in: { x: 'i', y: 'i' }, handler: () => runCallback(() => this.emit('click')) } },
    };
  }

  #inBackground(work: Promise<void>): void {
    work.catch(error => this.#isDestroyed || this.#warn(error));
  }
}

/** Panels don't tint template images, so those get a white outline that keeps them visible on a dark panel. */
function toArgb({ width, height, pixels, isTemplate }: TrayImage): Buffer {
  const alphaAt = (x: number, y: number) => (x >= 0 && x < width && pixels[(y * width + x) * 4 + 3]) || 0;
  const argb = Buffer.alloc(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const offset = (y * width + x) * 4;
      const outline = Math.max(alphaAt(x - 1, y), alphaAt(x + 1, y), alphaAt(x, y - 1), alphaAt(x, y + 1));
      const isOutline = isTemplate && alphaAt(x, y) === 0;
      argb.set(isOutline ? [outline, 255, 255, 255] : [alphaAt(x, y), ...pixels.subarray(offset, offset + 3)], offset);
    }
  }
  return argb;
}
