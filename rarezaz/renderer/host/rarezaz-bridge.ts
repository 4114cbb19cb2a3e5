import type { RarezazBridge } from '#app-renderer/host/rarezaz-bridge.ts';
import { invokeHost, onHostEvent } from '#rarezaz/shared/invoke-host.ts';

/** Connects a desktop app's page to its menus, tray and shortcuts in the host. */
export function createRarezazBridge(appId: string): RarezazBridge {
  return {
    publish(model) {
      invokeHost('rarezaz.apply', { appId, model }).catch(warn('rarezaz.apply'));
    },
    onCommand: callback =>
      onHostEvent('host:command', command => {
        if (command.appId === appId) callback(command.commandId);
      }),
    popupMenu: async items => {
      const reply = await invokeHost('rarezaz.popupMenu', { items }).catch(warn('rarezaz.popupMenu'));
      return reply?.index ?? null;
    },
  };
}

const warn = (channel: string) => (error: unknown) => console.warn(`[kivo] ${channel} failed:`, error);
