import { openPicture } from '#infra/picture.ts';
import { getActiveAssetByName, readAssetBytes } from '#modules/apps/assets/service.ts';
import type { RarezazTrayModel } from '#rarezaz/shared/integration-model.ts';
import type { ShellWindow, Tray, TrayIcon, TrayImage } from '#rarezaz/shell/desktop-shell.ts';
import { commandMenu, type SendCommand } from './command-menu.ts';

/** The window that declared a tray, and what the user's input on that tray does. */
export interface TrayOwner {
  readonly window: ShellWindow;
  readonly send: SendCommand;
  readonly click: () => void;
}

/** One app's tray icon. Once created it keeps its image and tooltip; only its menu follows the declaration. */
export class AppTray {
  readonly #tray: Tray | undefined;
  readonly #appId: string;
  #icon: TrayIcon | undefined;
  #wanted: { readonly json: string; readonly declared: RarezazTrayModel; readonly owner: TrayOwner } | undefined;

  constructor(tray: Tray | undefined, appId: string) {
    this.#tray = tray;
    this.#appId = appId;
  }

  async show(declared: RarezazTrayModel, owner: TrayOwner): Promise<void> {
    const json = JSON.stringify(declared);
    if (!this.#tray || (this.#icon && json === this.#wanted?.json)) return;
    this.#wanted = { json, declared, owner };
    if (!this.#icon) {
      const image = await trayImage(this.#appId, declared.icon);
      // While the image was read, the tray may have been withdrawn, or created by an overlapping call.
      if (!this.#wanted || this.#icon || owner.window.isDestroyed) return;
      this.#icon = this.#tray.create(image);
      this.#icon.setTooltip(owner.window.title);
      this.#icon.on('click', owner.click);
    }
    const { menu } = this.#wanted.declared;
    this.#icon.setMenu(menu?.length ? commandMenu(menu, this.#wanted.owner.send) : undefined);
  }

  remove(): void {
    this.#icon?.destroy();
    this.#icon = undefined;
    this.#wanted = undefined;
  }
}

const ICON_SIZE = 18;

async function trayImage(appId: string, assetName: string | undefined): Promise<TrayImage> {
  try {
    const asset = assetName ? await getActiveAssetByName(appId, 'app-asset', assetName) : null;
    const content = asset && (await readAssetBytes(asset.id));
    if (!content) return defaultImage();
    const scaled = (await openPicture(content.bytes)).resize(ICON_SIZE, ICON_SIZE, {
      fit: 'contain',
      background: '#0000',
    });
    const pixels = await scaled.toColourspace('srgb').ensureAlpha().raw().toBuffer();
    return { width: ICON_SIZE, height: ICON_SIZE, pixels };
  } catch (error) {
    console.warn('[desktop] tray icon asset unreadable:', (error as Error).message);
    return defaultImage();
  }
}

const DISC_RADIUS = 6;

/** A black disc. */
function defaultImage(): TrayImage {
  const pixels = new Uint8Array(ICON_SIZE * ICON_SIZE * 4);
  const center = (ICON_SIZE - 1) / 2;
  for (let y = 0; y < ICON_SIZE; y++) {
    for (let x = 0; x < ICON_SIZE; x++) {
      if (Math.hypot(x - center, y - center) <= DISC_RADIUS) pixels[(y * ICON_SIZE + x) * 4 + 3] = 255;
    }
  }
  return { width: ICON_SIZE, height: ICON_SIZE, pixels, isTemplate: true };
}
