import { randomBytes } from 'node:crypto';
import { KEY_OWNERS, shortcutKey } from '#platform/runtime/accelerator.ts';
import { MenuList } from '#rarezaz/bridge/menus/menu-list.ts';
import { MENU_STYLES, PAGE_STYLES } from '#rarezaz/bridge/menus/menu-styles.ts';
import { installPageMenus, type MenuSettings } from '#rarezaz/bridge/menus/page-menus.ts';
import { type BridgeSettings, installPageBridge } from '#rarezaz/bridge/page-bridge.ts';
import { type GuardSettings, installPageGuard } from '#rarezaz/bridge/page-guard.ts';
import { openWire } from '#rarezaz/bridge/wire.ts';
import type { HostUrls } from './host-urls.ts';
import type { Session } from './session.ts';

const randomName = (): string => `_${randomBytes(12).toString('hex')}`;

/** The scripts that the shell injects into every document, and the global names through which it talks to them. */
export class PageScripts {
  /** The isolated world of the guard and the menus. */
  readonly world = 'kivo-guard';
  readonly bridge: BridgeSettings;
  readonly guard: GuardSettings;
  readonly menus: MenuSettings;

  constructor({ origin, schemes, usesDevServer }: HostUrls) {
    const bytesPrefix = `${randomName()}:`;
    this.bridge = {
      origin,
      sender: randomName(),
      receiver: randomName(),
      bytesPrefix,
      maxChunksInFlight: 8,
      schemes: [...schemes.keys()],
    };
    const sender = randomName();
    const isMac = process.platform === 'darwin';
    this.guard = {
      origin,
      sender,
      receiver: randomName(),
      allowsDevShortcuts: usesDevServer,
      isMac,
      keyOwners: KEY_OWNERS,
    };
    this.menus = { sender, receiver: randomName(), menuStyles: MENU_STYLES, pageStyles: PAGE_STYLES };
  }

  /** `isPage` is false for an out-of-process iframe, which gets only the guard. */
  inject(session: Session, isPage: boolean): void {
    const add = (source: string, worldName?: string) =>
      void session.trySend('Page.addScriptToEvaluateOnNewDocument', { source, worldName });
    void session.trySend('Runtime.addBinding', { name: this.guard.sender, executionContextName: this.world });
    if (isPage) {
      void session.trySend('Runtime.addBinding', { name: this.bridge.sender });
      add(`(${installPageBridge})(${openWire}, ${JSON.stringify(this.bridge)})`);
    }
    // The menus' listeners come first, so that an open menu keeps keys from the guard's shortcuts too.
    const menus = isPage ? `(${installPageMenus})(${MenuList}, ${JSON.stringify(this.menus)});` : '';
    add(`${menus}(${installPageGuard})(${shortcutKey}, ${JSON.stringify(this.guard)})`, this.world);
  }
}
