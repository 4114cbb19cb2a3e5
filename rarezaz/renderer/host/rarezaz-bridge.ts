import type { RarezazBridge } from '#app-renderer/host/rarezaz-bridge.ts';
import { invokeHost, logFailure, onHostEvent, tellHost } from '#rarezaz/shared/invoke-host.ts';

/** Connects a desktop app's page to its menus, tray and shortcuts in the host. */
export function createRarezazBridge(appId: string): RarezazBridge {
  return {
    publish: model => tellHost('rarezaz.apply', { appId, model }),
    onCommand: callback =>
      onHostEvent('host:command', command => {
        if (command.appId === appId) callback(command.commandId);
      }),
    popupMenu: async items => {
      const reply = await invokeHost('rarezaz.popupMenu', { items }).catch(logFailure('rarezaz.popupMenu'));
      return reply?.index ?? null;
    },
  };
}
