import type { RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';
import type { ShellPage, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import { notAvailable } from '../errors.ts';

/** What apps have on the desktop around their windows: menus, tray icons, shortcuts, badge and login item. */
export class RarezazIntegration {
  /** Every new window of an app comes by here. */
  attach(_window: ShellWindow, _appId: string, _sessionId: string): void {}

  apply(_page: ShellPage, _appId: string, _model: RarezazIntegrationModel): void {
    throw notAvailable("an app's menus, tray icon and shortcuts");
  }

  restoreHostMenu(): void {}

  /** The app was removed. */
  forget(_appId: string): void {}

  dispose(): void {}
}
