import type { PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';
import type { DesktopShell, PlainMenuItem, ShellPage } from '#rarezaz/shell/desktop-shell.ts';

const MAX_ITEMS = 64;
const MAX_LABEL = 200;
/** Some desktops report a menu's closing before the click that closed it. */
const CLICK_GRACE_MS = 100;

/** Shows a context menu at the pointer. Resolves with the index of the chosen entry, or null if it is dismissed. */
export function popupNativeMenu(
  shell: DesktopShell,
  sender: ShellPage,
  entries: readonly PopupMenuEntry[],
): Promise<number | null> {
  const { promise, resolve } = Promise.withResolvers<number | null>();
  const menu = entries.slice(0, MAX_ITEMS).map((entry, index): PlainMenuItem => {
    if ('separator' in entry) return { type: 'separator' };
    const label = String(entry.label ?? '').slice(0, MAX_LABEL);
    return { type: 'item', label, enabled: entry.enabled !== false, click: () => resolve(index) };
  });
  if (!shell.menus || menu.every(({ type }) => type === 'separator')) return Promise.resolve(null);
  const window = shell.windowOfPage(sender);
  shell.menus.popup(menu, { ...(window && { window }), onClose: () => setTimeout(resolve, CLICK_GRACE_MS, null) });
  return promise;
}

const hasAccentColor = ({ platform }: DesktopShell): boolean => platform === 'darwin' || platform === 'win32';

export function systemAccentColor(shell: DesktopShell): string | null {
  return (hasAccentColor(shell) && shell.accentColor) || null;
}

export function watchAccentColor(shell: DesktopShell, onChange: (color: string | null) => void): void {
  if (hasAccentColor(shell)) shell.on('accent-color-changed', () => onChange(systemAccentColor(shell)));
}
