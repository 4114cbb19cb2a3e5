import type { HostMenuItem } from '#rarezaz/shared/integration-model.ts';
import type { PlainMenu, PlainMenuItem } from '#rarezaz/shell/desktop-shell.ts';

export type SendCommand = (commandId: string) => void;

/** Turns the items that an app declares, for its menu bar or its tray, into a menu that sends their command ids. */
export function commandMenu(items: readonly HostMenuItem[], send: SendCommand): PlainMenu {
  return items.map((item): PlainMenuItem => {
    if ('separator' in item) return { type: 'separator' };
    const { label, enabled } = item;
    if ('items' in item) return { type: 'submenu', label, enabled, items: commandMenu(item.items, send) };
    const { id, accelerator } = item;
    const leaf = { type: 'item', label, ...(accelerator && { accelerator }) } as const;
    return id ? { ...leaf, enabled, click: () => send(id) } : { ...leaf, enabled: false };
  });
}
