import type { AppRarezaz, RarezazMenuItem, RarezazTray } from '#platform/dsl/document/rarezaz.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import {
  dockBadgeCount,
  type HostMenuItem,
  type RarezazIntegrationModel,
  type RarezazTrayModel,
} from '#rarezaz/shared/integration-model.ts';

/** Resolves the declaration's texts and expressions against the running session. */
export interface ModelReaders {
  localize(text: LocalizableString): string;
  evaluate(expression: string): unknown;
  interpolate(template: string): unknown;
}

/** The actions behind the model's commands, by command id. */
export type CommandMap = Map<string, ActionList>;

export const TRAY_CLICK_COMMAND = 'tray:click';

/** Builds the current menus, tray, shortcuts and badge from an app's desktop declaration. */
export function buildRarezazModel(
  declared: AppRarezaz | undefined,
  readers: ModelReaders,
): { model: RarezazIntegrationModel; commands: CommandMap } {
  const commands: CommandMap = new Map();
  if (!declared) return { model: { shortcuts: [], dockBadge: '' }, commands };
  const { window, menuBar, tray, shortcuts = [], dockBadge, singleInstance, launchAtLogin } = declared;
  const model: RarezazIntegrationModel = {
    ...(window && { window }),
    ...(menuBar && {
      menuBar: menuBar.map(({ label, items }, index) => ({
        label: readers.localize(label),
        items: buildRarezazMenuItems(items, `menu:${index}`, readers, commands),
      })),
    }),
    ...(tray && { tray: buildTray(tray, readers, commands) }),
    shortcuts: shortcuts.map(({ accelerator, scope, actions }, index) => {
      const id = `shortcut:${index}`;
      commands.set(id, actions);
      return { id, accelerator, scope };
    }),
    dockBadge: badgeText(dockBadge, readers),
    ...(singleInstance !== undefined && { singleInstance }),
    ...(launchAtLogin !== undefined && { launchAtLogin }),
  };
  return { model, commands };
}

export function buildRarezazMenuItems(
  items: readonly RarezazMenuItem[],
  prefix: string,
  readers: ModelReaders,
  commands: CommandMap,
): HostMenuItem[] {
  return items.map((item, index) => {
    if ('separator' in item) return { separator: true };
    const id = `${prefix}.${index}`;
    const { enabled: condition, accelerator, actions } = item;
    const label = readers.localize(item.label);
    const enabled = condition === undefined || Boolean(attempt(() => readers.evaluate(condition)));
    if (item.items?.length) {
      return { label, enabled, items: buildRarezazMenuItems(item.items, id, readers, commands) };
    }
    if (!actions?.length) return { label, ...(accelerator && { accelerator }), enabled: false };
    commands.set(id, actions);
    return { id, label, ...(accelerator && { accelerator }), enabled };
  });
}

function buildTray({ icon, menu, clickAction }: RarezazTray, readers: ModelReaders, commands: CommandMap) {
  const ownClick = Array.isArray(clickAction);
  if (ownClick && clickAction.length > 0) commands.set(TRAY_CLICK_COMMAND, clickAction);
  return {
    ...(icon && { icon }),
    ...(menu && { menu: buildRarezazMenuItems(menu, 'tray', readers, commands) }),
    click: ownClick ? TRAY_CLICK_COMMAND : 'toggleWindow',
  } satisfies RarezazTrayModel;
}

function badgeText(declared: string | undefined, { evaluate, interpolate }: ModelReaders): string {
  if (!declared) return '';
  const count = dockBadgeCount(attempt(() => (declared.includes('{{') ? interpolate(declared) : evaluate(declared))));
  return count === 0 ? '' : `${count}`;
}

/** One expression that throws must not break the whole menu. */
function attempt(read: () => unknown): unknown {
  try {
    return read();
  } catch {
    return undefined;
  }
}
